import { type AssetQuestion, checkMasterDataAsset } from './checkMasterDataAsset.ts'
import type { Asset } from './packageFormats.ts'

/** What the assistant may tell its memory about an asset: that it exists and where, never what stands in it. */
export interface AssetInspection {
  assetId: string
  namespace: string
  /** The fingerprint of the description as the registry states it, by which its maintainer names it too. */
  descriptionHash: string
  text: string
}

/** Checks an asset from end to end and describes it; fails with what is wrong. */
export async function inspectMasterDataAsset({
  datasetLabels,
  ...question
}: Required<AssetQuestion> & {
  datasetLabels?: ReadonlyMap<string, string> | null
}): Promise<AssetInspection> {
  const { namespace, asset } = await checkMasterDataAsset(question)
  return {
    assetId: asset.asset_id,
    namespace,
    descriptionHash: asset.description_hash,
    text: describe(asset, datasetLabels ?? new Map()),
  }
}

function describe(asset: Asset, labels: ReadonlyMap<string, string>): string {
  const { org_id, entity_id, book_id, business_domain } = asset.scope
  const scope = [
    ['组织', org_id],
    ['主体', entity_id],
    ['账簿', book_id],
    ['业务领域', business_domain],
  ].flatMap(([name, value]) => (value ? `${name} ${value}` : []))
  const datasets = asset.datasets.map((id) => (labels.has(id) ? `${labels.get(id)}（${id}）` : id))
  return [
    `主数据资产 ${asset.asset_id} 由工作空间「${asset.maintenance_workspace_name}」（${asset.maintenance_workspace_id}）维护。`,
    `适用范围：${scope.join('，')}。`,
    `包含的数据：${datasets.join('、') || '无'}。`,
    '这里只说明有哪些数据、由谁维护；要用其中的内容时，请读取当前的主数据，不要凭这段说明作答。',
  ]
    .map((line) => line.replace(/\s+/g, ' '))
    .join('\n')
}
