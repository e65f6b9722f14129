import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'

/*
 * Runs on whatever Node.js the machine has, so that everything else can run on our own. With a present npm and Node.js
 * nothing is left to do here.
 */

function npm(...words) {
  const command = `npm ${words.join(' ')} --ignore-scripts --loglevel=error`
  const { status } = spawnSync(command, { shell: true, stdio: 'inherit' })
  if (status !== 0) process.exit(1)
}

/** Before 11.6, npm removes the link to our Node.js together with the packages for other systems. */
function linkNode() {
  if (!existsSync('node_modules/.bin/node')) npm('rebuild')
}

linkNode()
// Tools that ask for a newer Node.js than the machine's were left out; with the link, npm runs on ours.
if (/ node\/v(1\d|20\.1?\d)\./.test(process.env.npm_config_user_agent)) {
  npm('install', '--no-save')
  linkNode()
}
