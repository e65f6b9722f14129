import { basename } from 'node:path'
import { ASSISTANT_NAME, isLegacyMivoWorkspaceDisplayName } from '../../../contracts/assistantName.ts'
import { stringOf, textOf } from '../../base/data/jsonValues.ts'
import type { Catalogue } from '../../workspaces/catalogue/index.ts'

export interface RenameNeeds {
  catalogue: Pick<Catalogue, 'loadProjectConfig' | 'updateProjectConfig'>
}

type ProjectConfig = Awaited<ReturnType<Catalogue['loadProjectConfig']>>

/**
 * Gives the assistant's own workspace its present name where it still has a former one. A name that people have chosen
 * stays. Answers the keys of what was renamed.
 */
export async function runAssistantRenameMigration(needs: RenameNeeds): Promise<string[]> {
  if (findFormerNames(await needs.catalogue.loadProjectConfig()).length === 0) return []
  return needs.catalogue.updateProjectConfig((config) => {
    const renamed = findFormerNames(config)
    for (const key of renamed) {
      // By its former name alone, some would have been known as the assistant's.
      config[key] = { ...config[key], type: 'mivo', displayName: ASSISTANT_NAME }
    }
    return renamed
  })
}

function findFormerNames(config: ProjectConfig): string[] {
  return Object.entries(config).flatMap(([key, { type, displayName, originalPath }]) => {
    const isAssistants =
      type === 'mivo' ||
      key === 'mivo' ||
      key.startsWith('mivo-') ||
      basename(stringOf(originalPath)).toLowerCase() === 'mivo'
    return isAssistants && isLegacyMivoWorkspaceDisplayName(textOf(displayName)) ? [key] : []
  })
}
