/*
 * Runs the desktop logs against real files in a temporary folder, with a terminal that only
 * collects what it is shown. Each test gets a new folder, and the logs subfolder is left for the
 * code under test to create.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createDesktopLogs } from './desktopLogs.ts'

let folder: string
let shown: string[]
/**
 * Error output is marked with "! ". Both functions look up the variable at each call, so they
 * follow the new array that beforeEach assigns.
 */
const terminal = { out: (text: string) => shown.push(text), err: (text: string) => shown.push(`! ${text}`) }
const read = (name: string) => readFileSync(join(folder, 'logs', name), 'utf8')

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'desktop-logs-'))
  shown = []
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

test('a secret that the server prints in two pieces reaches neither the log nor the terminal', async () => {
  const logs = createDesktopLogs(join(folder, 'logs'), terminal)
  const script = `
    process.stdout.write('ready\\ntoken=first')
    setTimeout(() => { process.stdout.write('second 图'); console.error('it failed  ') }, 50)`
  const child = spawn(process.execPath, ['-e', script])
  const lastError = logs.attachServerLogs(child)
  // "close" comes after the output pipes have ended, whereas "exit" may come while output is still
  // unread.
  await once(child, 'close')

  const lines = read('embedded-server.log').split('\n')
  // The two pipes have no fixed order between them, so the stamps are cut off and the lines
  // sorted. The empty entry is what follows the last newline.
  expect(lines.map((line) => line.replace(/^\[.*?Z\] /, '')).sort()).toEqual([
    '',
    '[INFO] [stderr] it failed',
    '[INFO] ready',
    '[INFO] token=[REDACTED] 图',
  ])
  expect(shown).toContain('[embedded-server] token=[REDACTED] 图\n')
  expect(shown).toContain('! [embedded-server] it failed\n')
  expect(lastError()).toBe('it failed')
})

test('a full log is set aside and the next line begins a new one', () => {
  const write = () => {
    // Each line takes 65 bytes: 34 for stamp and level, 30 for the word, one for the newline. The
    // first run leaves 130; the second run's first line makes 195, which reaches 150 and sets
    // three lines aside, and its last line opens the new file.
    const logs = createDesktopLogs(join(folder, 'logs'), terminal, 150)
    for (const word of ['one', 'two']) logs.logMain('INFO', word.repeat(10))
  }
  write()
  // The size of what an earlier run has left counts too.
  write()

  expect(read('desktop-main.log.1')).toMatch(/^\[\d{4}-.*Z\] \[INFO\] (one){10}\n.*\n.*\n$/)
  expect(read('desktop-main.log')).toMatch(/^.*(two){10}\n$/)
})

test('a log that cannot be written is told once a line, and nobody fails', () => {
  // The folder cannot be created where a file stands, and as no stream was kept, the second line
  // tries again and reports again.
  writeFileSync(join(folder, 'logs'), 'a file stands in the way')
  const logs = createDesktopLogs(join(folder, 'logs'), terminal)
  logs.logMain('INFO', 'one')
  logs.logMain('INFO', 'two')
  expect(shown).toEqual(Array(2).fill(expect.stringMatching(/^! \[desktop-log-error\] .*\n$/)))
})
