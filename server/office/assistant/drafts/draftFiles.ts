import { createHash, randomUUID } from 'node:crypto'
import { lstat, mkdir, readFile, realpath, writeFile } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { parseJson, recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { acquireProcessDirectoryLock } from '../../../base/files/directoryLock.ts'
import { entryAt } from '../../../base/files/pathExists.ts'
import { readSmallFile } from '../../../base/files/readSmallFile.ts'
import { isSkillName } from '../../../base/text/skillName.ts'
import type { Skills } from '../../skills/index.ts'
import { validateSkillName } from '../../skills/pool/skillPool.ts'
import { draftRefusal } from './skillDocument.ts'

/** A draft as it lies there: `revisionId` names exactly this text, `revision` counts its changes. */
export interface DraftState {
  name: string
  filename: string
  content: string
  revisionId: string
  revision: number
}

/** The folders of the assistant's own skills, in a workspace in which agents work. */
export interface DraftFiles {
  /** Where the drafts lie, each in a folder of its name. */
  library(): string
  folderOf(name: string): string
  /** Fails where an agent has put a link in the library's place: what is written there would land elsewhere. */
  assertOwnLibrary(): Promise<void>
  /** Where earlier versions are kept. */
  snapshots(kind: 'drafts' | 'pool'): string
  /** What every change is held against. Follows no link. */
  draftState(name: string): Promise<DraftState>
  /** One change of a draft at a time, whichever process makes it. Nobody waits: who comes second looks anew. */
  withDraftLock<T>(name: string, operation: () => Promise<T>): Promise<T>
  /** Keeps the text as it was, for good; answers the id under which it can be brought back. */
  keepSnapshot(state: DraftState): Promise<string>
  readSnapshot(name: string, snapshotId: string): Promise<string>
}

export const revisionIdOf = (content: string) => createHash('sha256').update(content).digest('hex')

export function assertDraftName(name: unknown): asserts name is string {
  const answer = validateSkillName(name)
  if (!answer.valid) throw draftRefusal(answer.error)
}

export function createDraftFiles(
  { paths }: Pick<Environment, 'paths'>,
  needs: { skills: Pick<Skills, 'extractFrontmatter'> },
): DraftFiles {
  const library = () => paths.getMivoSkillsRepoDir()
  const folderOf = (name: string) => join(library(), name)
  const kept = (kind: string) => join(paths.getMivoSnapshotsDir(), 'skills', kind)
  const snapshotFile = (name: string, id: string) => join(kept('drafts'), name, `${id}.json`)

  async function assertOwnLibrary(): Promise<void> {
    if ((await lstat(library())).isSymbolicLink()) throw draftRefusal('草稿根目录不能是符号链接')
    const root = paths.getAppHomeDir()
    const expected = join(await realpath(root), relative(root, library()))
    if ((await realpath(library())) !== expected) throw draftRefusal('草稿路径不能穿过符号链接')
  }

  return {
    library,
    folderOf,
    assertOwnLibrary,
    snapshots: kept,

    async draftState(name) {
      assertDraftName(name)
      const filename = join(folderOf(name), 'SKILL.md')
      const entry = await entryAt(filename)
      if (!entry) throw draftRefusal(`技能不存在：${name}`)
      await assertOwnLibrary()
      const isOwnFile =
        entry.isFile() && (await realpath(folderOf(name))) === join(await realpath(library()), name)
      if (!isOwnFile) throw draftRefusal('草稿必须是内部技能库中的普通文件')
      const content = await readSmallFile(filename)
      const revision = Number(needs.skills.extractFrontmatter(content).frontmatter.draft_revision)
      return { name, filename, content, revisionId: revisionIdOf(content), revision: revision || 0 }
    },

    async withDraftLock(name, operation) {
      if (!isSkillName(name)) throw draftRefusal('Invalid skill name')
      await mkdir(kept('locks'), { recursive: true })
      const release = acquireProcessDirectoryLock(join(kept('locks'), name), '草稿正在变更，请重新预览后重试')
      try {
        return await operation()
      } finally {
        release()
      }
    },

    async keepSnapshot({ name, content, revisionId }) {
      const snapshotId = randomUUID()
      await mkdir(join(kept('drafts'), name), { recursive: true })
      const snapshot = { name, snapshotId, content, revisionId }
      await writeFile(snapshotFile(name, snapshotId), JSON.stringify(snapshot), { flag: 'wx' })
      return snapshotId
    },

    async readSnapshot(name, snapshotId) {
      assertDraftName(name)
      const invalid = () => draftRefusal('Invalid draft snapshot')
      // Before any path is made of it.
      if (!/^[0-9a-f-]{36}$/.test(snapshotId)) throw invalid()
      const text = await readFile(snapshotFile(name, snapshotId), 'utf8').catch(() => '')
      const snapshot = recordOf(parseJson(text))
      const content = stringOf(snapshot.content)
      if (snapshot.name !== name || revisionIdOf(content) !== snapshot.revisionId) throw invalid()
      return content
    },
  }
}
