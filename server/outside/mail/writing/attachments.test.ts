/*
 * Checks which paths openAttachment opens and which refusal code it gives for the others. A
 * temporary folder holds one workspace named sales and, beside it, a file that isn't part of it.
 * Links inside the workspace lead out of it, into a hidden folder and to an ordinary file, so that
 * both the written path and its real target are put to the test.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { asNeighbours } from '../../../base/testNeighbours.ts'
import { type AttachmentNeeds, openAttachment } from './attachments.ts'

let root: string
let workspacePath: string

beforeAll(() => {
  root = mkdtempSync(join(tmpdir(), 'attachments-'))
  workspacePath = join(root, 'sales')
  mkdirSync(join(workspacePath, '.email-inbox'), { recursive: true })
  writeFileSync(join(root, 'theirs.txt'), 'theirs')
  // Each file contains its own name, so the text that is read tells which file was opened.
  for (const name of ['报价.txt', '.env', '.email-inbox/mail']) writeFileSync(join(workspacePath, name), name)
  symlinkSync('../theirs.txt', join(workspacePath, 'out.txt'))
  symlinkSync('.email-inbox/mail', join(workspacePath, 'in.txt'))
  symlinkSync('报价.txt', join(workspacePath, 'linked.txt'))
})
afterAll(() => rmSync(root, { recursive: true }))

/** A folder that was delivered, with a key in it. */
const needs = asNeighbours<AttachmentNeeds>({
  deliveries: {
    // Its open gives null, which would end in attachment_not_found; credential_file therefore
    // shows that the member paths are judged first.
    getRevisionAsFile: async () => ({
      filename: 'site.zip',
      sourcePath: null,
      memberPaths: ['site/a.html', 'site/id_rsa'],
      open: async () => null,
    }),
  },
})
const open = (path: string) => openAttachment(needs, { workspaceId: 'sales', workspacePath }, path)

it('opens the files of the workspace, however they are called', async () => {
  for (const path of ['报价.txt', './linked.txt', join(workspacePath, '报价.txt')]) {
    expect(await text((await open(path)).content)).toBe('报价.txt')
  }
})

// The names out.txt and in.txt are harmless in themselves and are refused for where they lead.
it.each([
  ['/etc/hosts', 'outside_workspace'],
  ['../theirs.txt', 'invalid_path'],
  ['out.txt', 'outside_workspace'],
  ['.env', 'credential_file'],
  ['.Email-Inbox/mail', 'forbidden_segment'],
  ['in.txt', 'forbidden_segment'],
  ['missing.txt', 'attachment_not_found'],
  ['delivery:d-1@2', 'credential_file'],
])('refuses %s', async (path, code) => {
  await expect(open(path)).rejects.toMatchObject({ code })
})
