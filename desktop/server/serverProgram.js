/**
 * The server as the shell's child. The shell holds the other end of the standard input: when that end is
 * gone, the shell is too, however it went, and a server left behind would hold the data folder and the port.
 */
process.stdin.on('end', () => process.kill(process.pid, 'SIGTERM')).resume()
process.stdin.unref()
// Nobody reads its last lines then, and it still has to close its databases.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})

await import('../../server/main.js')
