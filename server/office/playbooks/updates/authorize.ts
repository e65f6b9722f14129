import { AppError } from '../../../base/errors.ts'
import type { PlaybookLibrary } from '../manifest/playbookLibrary.ts'
import type { PlaybookRecord } from '../manifest/playbookRecords.ts'

/** A playbook that the organisation grants at this moment. */
interface GrantedPlaybook {
  catalog_id: string | null
  manifest_hash: string | null
  owner_company_id: string | null
}

export interface AuthorizeNeeds {
  cloud: {
    /** Null where the installation has no credentials for the cloud. Fails while it can't be asked. */
    listGrantedPlaybooks(): Promise<GrantedPlaybook[] | null>
  }
}

/** Fails unless the playbook is still the one that was planned, and is still granted. */
export function createAuthorize(
  needs: AuthorizeNeeds,
  { loadPlaybook }: Pick<PlaybookLibrary, 'loadPlaybook'>,
) {
  return async ({ id, source, manifestHash, cloud }: PlaybookRecord): Promise<void> => {
    if (source !== 'cloud') {
      const present = await loadPlaybook(id)
      if (present.source !== source || present.manifestHash !== manifestHash) {
        throw refusal('PLAYBOOK_PLAN_STALE', '蓝图来源或内容已变化')
      }
      return
    }
    if (!cloud?.catalog_id) {
      throw refusal('BASELINE_REQUIRED', 'BASELINE_REQUIRED: 请先同步支持蓝图身份的新版本定义')
    }
    const granted = await needs.cloud.listGrantedPlaybooks().catch((cause) => {
      throw refusal('CLOUD_UNAVAILABLE', '无法核验当前蓝图目标与授权，请稍后重试', cause)
    })
    if (!granted) throw refusal('NO_INSTANCE_CREDENTIALS', '实例凭据不可用，不能确认组织更新')
    const entry = granted.find(({ catalog_id }) => catalog_id === cloud.catalog_id)
    const isSame =
      entry?.manifest_hash === manifestHash && entry.owner_company_id === (cloud.owner_company_id ?? null)
    if (!isSame) throw refusal('PLAYBOOK_PLAN_STALE', 'PLAYBOOK_PLAN_STALE: 蓝图授权或目标版本已变化')
  }
}

const refusal = (code: string, message: string, cause?: unknown) =>
  new AppError(code, message, { statusCode: 409, cause })
