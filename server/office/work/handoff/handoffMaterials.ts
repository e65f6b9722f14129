/*
 * Lets files of a conversation travel with a hand-off, from the list shown to the model to the
 * inbox of the receiving work. Listing gives each file a random ref kept in an in-memory map, and
 * resolving turns a ref back into the material that a draft then stores. On confirmation the files
 * are first staged in a folder of the draft inside the target workspace, then settled by moving
 * that folder to the work and recording a supplement. Settling therefore needs the result of
 * staging, and a staging that isn't settled is to be discarded. Whether a work has its files is
 * read from the store, not from disk.
 */
import { randomUUID } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { copyFile, mkdir, readdir, realpath, rename, rm, stat } from 'node:fs/promises'
import { basename, join, parse } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { WorkError } from '../../../../contracts/work/workError.ts'
import { recordOf, textOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import type { Deliveries } from '../../../records/deliveries/index.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import type { Clock } from '../../routines/index.ts'
import { cleanName, isOwnFolder, makeOwnFolder } from '../inputs/inboxFolder.ts'
import { resolveWorkspaceFile, sha256File } from '../inputs/workspaceFiles.ts'
import { WORK_INBOX_DIR } from '../limits.ts'
import type { TakeoverContext, WorkContext } from '../service/context.ts'
import type { WorkStore } from '../store/index.ts'
import type { DeliveryRef, HandoffDraft, Material, SupplementItem, Work } from '../store/records.ts'

export interface HandoffMaterialsNeeds {
  catalogue: Pick<Catalogue, 'findProjectByName'>
  deliveries: Pick<
    Deliveries,
    'findMember' | 'getDeliveryRevisionContent' | 'listSessionDeliveryRefs' | 'openMemberStream'
  >
}

/** Files on their way into a work. */
interface Staging {
  folder: string
  targetRoot: string
  /**
   * `name` is what the copy is called in the folder and may differ from `material.name` when two
   * materials share one. `fingerprint` is that of the copy, while `material.fingerprint` is the
   * one agreed on.
   */
  staged: { name: string; fingerprint: string; material: Material }[]
}

export interface HandoffMaterials {
  /** What of a conversation can go along, each under a name that only this takeover may use. */
  listSessionMaterials(ctx: WorkContext): Promise<object>
  /** Fails for a name that this takeover was never given. */
  resolveMaterial(ref: string, takeover: TakeoverContext): Material
  /** Copies the files beside where they go, and checks that they are what was agreed on. */
  stageMaterials(draft: HandoffDraft, targetPath: string): Promise<Staging>
  /** Gives them to the work, as the first that has arrived for it. Doing it again gives nothing twice. */
  settleMaterials(work: Work, draft: HandoffDraft, staging: Staging): Promise<void>
  /** For files that go nowhere after all. */
  discard(staging: Staging | null): Promise<void>
  hasMaterials(work: Work): boolean
  /** Removes what was copied for drafts that nobody waits for any more; answers how many. */
  cleanupStaging(workspacePath: string): Promise<number>
}

const HANDOFF_MATERIAL_HOURS = 24
/**
 * Counts for each source by itself: up to 20 deliveries are asked for and up to 20 named files are
 * looked at, so one listing can reach 40 entries.
 */
const MATERIAL_LIMIT = 20
/**
 * Compared with `>` while listing, so a file of exactly 52,428,800 bytes can still go along.
 */
const MATERIAL_MAX_BYTES = 50 * 1024 * 1024
/** No id of a work begins with a dot. */
const HANDOFF_STAGING_DIR = '.handoff-staging'
/**
 * Cleanup removes only folders named like this: `whd_a-1` matches, while `whd_` alone and
 * `whd_a.b` don't and stay where they are.
 */
const DRAFT_ID = /^whd_[\w-]+$/

const GUIDANCE =
  'draft_handoff 的 materials 只能填这里的 ref；用户说要带的文件不在列表里，就请用户在 @Oza 的那句话里 @ 上它再说一次。给用户只说文件名或成果标题，不说编号与路径。目录类成果、过大的文件不能交出。'

const unavailable = (message: string, cause?: unknown) =>
  new WorkError('WORK_INPUT_UNAVAILABLE', message, {}, { cause })

/** A hand-off begins in a conversation in which somebody has asked for it. */
export function requireHandoff({ takeover }: WorkContext): TakeoverContext {
  // Past this check callers may rely on a conversation id. It serves as the session whose
  // deliveries are listed and as the place a draft comes from.
  if (!takeover?.scope.conversationId) {
    throw new WorkError('WORK_PERMISSION_REQUIRED', '交给别的空间只能在专业会话里 @Oza 发起')
  }
  if (takeover.kind === 'handoff') return takeover
  throw new WorkError(
    'WORK_PERMISSION_REQUIRED',
    '这次接活不是“交给别的空间”；用户要交出时可以在会话里 @Oza 说交给哪个空间',
  )
}

export function createHandoffMaterials(
  { log }: Pick<Environment, 'log'>,
  needs: HandoffMaterialsNeeds,
  { store, clock }: { store: WorkStore; clock: Clock },
): HandoffMaterials {
  /** By the name that the model gets. They live in memory: after a restart the takeover is over, too. */
  const issued = new Map<
    string,
    { takeoverId: string; userId: string; material: Material; expiresAt: number }
  >()

  // Runs whenever a ref is issued or resolved, so no timer is needed. An entry is gone from the
  // very millisecond of its expiry, and a Map allows deleting while it is iterated.
  function forgetOld(): void {
    for (const [ref, { expiresAt }] of issued) if (expiresAt <= clock.now()) issued.delete(ref)
  }

  // Within one takeover the same material key gets the same ref again, so that a second listing
  // doesn't invalidate what the model already holds. Old entries go first, or an expired ref could
  // be handed out once more.
  function issue({ takeoverId, scope: { userId } }: TakeoverContext, material: Material): string {
    forgetOld()
    const known = [...issued].find(
      ([, entry]) => entry.takeoverId === takeoverId && entry.material.key === material.key,
    )
    if (known) return known[0]
    const ref = `mat_${randomUUID().replaceAll('-', '').slice(0, 20)}`
    // 24 × 3,600,000 ms, so 86,400,000 ms from now. A ref that is found again above keeps its
    // first expiry.
    const expiresAt = clock.now() + HANDOFF_MATERIAL_HOURS * 3_600_000
    issued.set(ref, { takeoverId, userId, material, expiresAt })
    return ref
  }

  // A lookup that fails and one that finds nothing end in the same error, so callers have a single
  // case to deal with.
  async function pathOf(projectName: string, userId: string): Promise<string> {
    const project = await needs.catalogue.findProjectByName(projectName, userId).catch(() => null)
    if (project) return project.fullPath
    throw new WorkError('WORK_TARGET_UNAVAILABLE', '找不到对应的工作空间，暂时不能交出材料')
  }

  /** The sealed file of a published version; null for folders, and for what can't be read. */
  async function findDeliveredFile(projectName: string, deliveryId: string, revision: number) {
    // A failed read rejects here. Both callers turn that into null, which puts it on a par with a
    // folder or a member that isn't found.
    const content = await needs.deliveries.getDeliveryRevisionContent(projectName, deliveryId, revision)
    const { delivery, index } = content
    if (delivery.sourceKind !== 'file') return null
    return needs.deliveries.findMember(index, basename(delivery.sourceKey))
  }

  /** Files that the user has named can go along all the same. */
  function listDelivered(projectName: string, sessionId: string): DeliveryRef[] {
    try {
      return needs.deliveries.listSessionDeliveryRefs(projectName, sessionId, { limit: MATERIAL_LIMIT })
    } catch (error) {
      log.warn('[ContinuousWork] deliveries of a conversation not readable:', sessionId, messageOf(error))
      return []
    }
  }

  // The relative path goes into the material and is resolved anew when staging. The real path is
  // only for reading the file right now.
  async function findNamedFile(workspacePath: string, requested: string) {
    const { relativePath, realPath } = await resolveWorkspaceFile(workspacePath, requested)
    const { size } = await stat(realPath)
    return { relativePath, realPath, size }
  }

  async function copyMaterial(
    { source, ownerUserId }: HandoffDraft,
    material: Material,
    target: string,
  ): Promise<void> {
    const { workspaceId: projectName } = source
    if (material.kind === 'delivery') {
      const { deliveryId, revision, title, name } = material
      const member = await findDeliveredFile(projectName, deliveryId, revision).catch(() => null)
      const opened = member && (await needs.deliveries.openMemberStream(member).catch(() => null))
      if (!opened) throw unavailable(`成果「${title ?? name}」现在读不到，没有交出`)
      // `wx` refuses to write over an existing file. The staging folder is created empty and names
      // are made distinct beforehand, so a clash here means that something else has written there.
      await pipeline(opened.stream, createWriteStream(target, { flags: 'wx' }))
      return
    }
    const workspacePath = await pathOf(projectName, ownerUserId)
    const found = await findNamedFile(workspacePath, material.path).catch(() => null)
    if (!found) throw unavailable(`文件 ${material.name} 已经不在原处，没有交出`)
    // Time passes between drafting and the press, so the file is hashed again before it is copied.
    // This gives the user the precise reason; the later check of the copy also catches a change
    // made during copying.
    if ((await sha256File(found.realPath)) !== material.fingerprint) {
      throw unavailable(`文件 ${material.name} 在草拟后被改过：请再 @Oza 说一次，按现在的内容重新确认`)
    }
    await copyFile(found.realPath, target)
  }

  return {
    async listSessionMaterials(ctx) {
      const takeover = requireHandoff(ctx)
      const { workspaceId: projectName, conversationId, userId } = takeover.scope
      const workspacePath = await pathOf(projectName, userId)
      const materials: object[] = []
      const notListed: string[] = []
      // Shapes both kinds of material for the model: it sees the ref and never the path or key.
      // The title is left out if it equals the name, and the fingerprint is cut for display, so
      // `sha256:0123456789abcdef` becomes `0123456789ab`. The issued material keeps the full one.
      const list = (kind: string, material: Material) => {
        const { name, title, fingerprint } = material
        materials.push({
          ref: issue(takeover, material),
          kind,
          name,
          ...(title && title !== name && { title }),
          fingerprint: fingerprint?.replace(/^sha256:/, '').slice(0, 12) ?? null,
        })
      }

      for (const { deliveryId, revision, title } of listDelivered(projectName, conversationId)) {
        const member = await findDeliveredFile(projectName, deliveryId, revision).catch(() => null)
        if (!member || member.sizeBytes > MATERIAL_MAX_BYTES) {
          notListed.push(title || (member ? basename(member.path) : '成果'))
          continue
        }
        const name = cleanName(basename(member.path))
        const fingerprint = `sha256:${member.sha256}`
        // The revision belongs to the key, so two versions of one delivery count as two materials
        // with two refs.
        const key = `delivery:${deliveryId}@${revision}`
        list('本会话的成果', { kind: 'delivery', key, name, title, deliveryId, revision, fingerprint })
      }
      for (const reference of takeover.inboundFileRefs.slice(0, MATERIAL_LIMIT)) {
        // A reference is either a plain path or a record with a `path`.
        const requested = textOf(typeof reference === 'string' ? reference : recordOf(reference).path)
        const name = cleanName(basename(requested), '文件')
        try {
          const { relativePath: path, realPath, size } = await findNamedFile(workspacePath, requested)
          // Thrown only to reach the `catch` below, where an oversized file is treated like one
          // that can't be found: its name goes to `notListed` and the message is dropped.
          if (size > MATERIAL_MAX_BYTES) throw unavailable(`文件过大：${name}`)
          const fingerprint = await sha256File(realPath)
          list('你点名的文件', { kind: 'file', key: `file:${path}`, name, title: null, path, fingerprint })
        } catch {
          notListed.push(name)
        }
      }
      // At most ten of the omitted names are told, and `notListed` is absent if nothing was
      // omitted.
      return {
        ok: true,
        materials,
        ...(notListed.length > 0 && { notListed: notListed.slice(0, 10) }),
        guidance: GUIDANCE,
      }
    },

    resolveMaterial(ref, { takeoverId, scope }) {
      forgetOld()
      const entry = issued.get(ref)
      // Both the takeover and the user must match. An unknown, an expired and a foreign ref get
      // the same answer.
      if (entry?.takeoverId === takeoverId && entry.userId === scope.userId) return entry.material
      throw unavailable('这份材料不在这次可以交出的列表里，请先用 list_session_materials 看有哪些')
    },

    async stageMaterials(draft, targetPath) {
      const targetRoot = await realpath(targetPath)
      // Staging lies under the same inbox directory as the final place, which lets settling move
      // the finished folder with one rename.
      const staging = join(targetRoot, WORK_INBOX_DIR, HANDOFF_STAGING_DIR)
      await makeOwnFolder(staging)
      const folder = join(staging, draft.draftId)
      // Clears what a broken-off attempt may have left; without it the plain `mkdir` would fail on
      // the existing folder.
      await remove(folder)
      await mkdir(folder)
      const staged: Staging['staged'] = []
      try {
        for (const material of draft.materials) {
          const name = freeName(
            material.name,
            staged.map((each) => each.name),
          )
          const target = join(folder, name)
          await copyMaterial(draft, material, target)
          const fingerprint = await sha256File(target)
          // Hashes the copy, not the source. For a delivery this is the one comparison made here,
          // for a workspace file the second.
          if (material.fingerprint && material.fingerprint !== fingerprint) {
            throw unavailable(`材料 ${material.name} 交接后内容不一致，没有交出`)
          }
          staged.push({ name, fingerprint, material })
        }
        return { folder, targetRoot, staged }
      } catch (error) {
        // One failing material takes the whole folder with it, so a staging is complete or absent.
        // An error of the removal is swallowed to let the first one through.
        await remove(folder).catch(() => {})
        throw error
      }
    },

    async settleMaterials(work, { draftId, source }, { folder, targetRoot, staged }) {
      const inbox = join(WORK_INBOX_DIR, work.workId)
      await makeOwnFolder(join(targetRoot, inbox))
      const final = join(inbox, 'handoff')
      try {
        await rename(folder, join(targetRoot, final))
      } catch (error) {
        // An earlier attempt got this far.
        if (!['ENOTEMPTY', 'EEXIST', 'EPERM'].includes(codeOf(error) ?? '')) throw error
        // A filled target folder counts as the result of that earlier attempt, and the new copy is
        // dropped. With an empty one there is nothing to rely on, so the rename's error goes on.
        if ((await readdir(join(targetRoot, final))).length === 0) throw error
        await remove(folder)
      }
      // Names follow from the order of the draft's materials, so they also fit files that an
      // earlier attempt has moved.
      const items = staged.map(({ name, fingerprint, material }): SupplementItem => {
        const path = [final.replaceAll('\\', '/'), name].join('/')
        return {
          kind: 'attachment',
          name,
          source: { workspaceId: source.workspaceId, path: null, fingerprint: material.fingerprint },
          copy: { path, fingerprint },
        }
      })
      // Recorded only after the files are in place, because `hasMaterials` takes this record as
      // proof of them. The `messageRef` is the same at each attempt for one draft.
      store.supplyWork({
        workId: work.workId,
        scope: work,
        source: 'room_takeover',
        messageRef: `handoff:${draftId}`,
        body: { material: true, items, via: 'handoff' },
      })
    },

    async discard(staging) {
      if (staging) await remove(staging.folder).catch(() => {})
    },

    // Looks for the `via` mark that settling writes, so supplements from elsewhere don't count.
    hasMaterials: ({ workId }) =>
      store.listOutcomes(workId, { kind: 'supplement' }).some(({ body }) => body?.via === 'handoff'),

    async cleanupStaging(workspacePath) {
      // Its disk may be away.
      const root = await realpath(workspacePath).catch(() => null)
      if (root === null) return 0
      const staging = join(root, WORK_INBOX_DIR, HANDOFF_STAGING_DIR)
      // Behind a link lie files of the user's.
      if (!(await isOwnFolder(staging))) return 0
      let removed = 0
      for (const entry of await readdir(staging, { withFileTypes: true })) {
        const draftId = entry.name
        if (!entry.isDirectory() || !DRAFT_ID.test(draftId)) continue
        // Only a draft still waiting for its answer keeps its folder. One that the store doesn't
        // know loses it as well.
        if (store.getHandoffDraftForHost(draftId)?.state === 'awaiting_confirm') continue
        try {
          // Without `force`, a folder that has vanished meanwhile raises an error and isn't
          // counted. A failure is logged and the loop goes on with the next folder.
          await rm(join(staging, draftId), { recursive: true })
          removed += 1
        } catch (error) {
          log.warn('[ContinuousWork] handoff staging not removed:', draftId, messageOf(error))
        }
      }
      return removed
    },
  }
}

/**
 * `force` makes a missing folder no error, which staging needs on its first attempt.
 */
const remove = (folder: string) => rm(folder, { recursive: true, force: true })

/**
 * Counts up from 2 before the last extension: with `plan.pdf` taken the next is `plan-2.pdf`, then
 * `plan-3.pdf`.
 */
function freeName(wanted: string, taken: readonly string[]): string {
  const { name, ext } = parse(wanted)
  let free = wanted
  for (let number = 2; taken.includes(free); number++) free = `${name}-${number}${ext}`
  return free
}
