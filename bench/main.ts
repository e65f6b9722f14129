/*
 * Measures the chosen figures one after another and prints the result of each below a heading. An
 * unknown name among the arguments ends the program before any work starts. Each measurement gets
 * its temporary folder through TMPDIR, which belongs to the whole process, so the figures have to
 * run in sequence.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { describe, type Figure, HEADING } from './figure.ts'
import { conversation } from './figures/conversation.ts'
import { databases } from './figures/databases.ts'
import { delivery } from './figures/delivery.ts'
import { download } from './figures/download.ts'
import { history } from './figures/history.ts'
import { memory } from './figures/memory.ts'
import { month } from './figures/month.ts'
import { prepared } from './figures/prepared.ts'
import { protection } from './figures/protection.ts'
import { requests } from './figures/requests.ts'
import { routines } from './figures/routines.ts'
import { second } from './figures/second.ts'
import { several } from './figures/several.ts'
import { sockets } from './figures/sockets.ts'
import { start } from './figures/start.ts'
import { summaries } from './figures/summaries.ts'
import { toolServers } from './figures/toolServers.ts'
import { works } from './figures/works.ts'

const FIGURES: Figure[] = [
  conversation,
  prepared,
  second,
  toolServers,
  several,
  start,
  routines,
  month,
  works,
  requests,
  sockets,
  summaries,
  history,
  protection,
  databases,
  delivery,
  download,
  memory,
]

/** `npm run bench` measures everything, `npm run bench -- sockets start` only what is named. */
const names = process.argv.slice(2)
const unknown = names.filter((name) => !FIGURES.some((figure) => figure.name === name))
if (unknown.length > 0) {
  console.error(`There is no ${unknown.join(', ')}; there are ${FIGURES.map(({ name }) => name).join(', ')}`)
  process.exit(2)
}

// Whatever is started leaves a folder, which goes at the exit: also at one by hand.
process.setMaxListeners(0)
// Without a listener the signal would end the process with no exit event, and the folder would
// stay. 130 is 128 plus 2, the number of the signal.
process.once('SIGINT', () => process.exit(130))

console.log(HEADING)
// The list sets the order, not the arguments, and a name given twice is measured once.
for (const figure of FIGURES.filter(({ name }) => names.length === 0 || names.includes(name))) {
  await run(figure)
}

/** Everything that a figure makes lies in a folder of its own, and goes with it. */
async function run(figure: Figure): Promise<void> {
  const usual = tmpdir()
  const folder = mkdtempSync(join(usual, 'workspace-bench-'))
  const remove = () => rmSync(folder, { recursive: true, force: true })
  process.once('exit', remove)
  process.env.TMPDIR = folder
  try {
    console.log(describe(figure, await figure.measure()))
  } catch (error) {
    // Sets the code without ending, so the remaining figures are still measured.
    process.exitCode = 1
    console.log(`${figure.name}: could not be measured:`, error)
  } finally {
    // Without this the next mkdtempSync would look for its parent in the folder that is about to
    // go, and fail.
    process.env.TMPDIR = usual
    remove()
    process.off('exit', remove)
  }
}
