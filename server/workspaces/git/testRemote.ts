/*
 * Serves a bare repository from a temporary folder over HTTPS. Each request is checked against the
 * one expected login, then handed to `git http-backend`, whose CGI output is taken apart into
 * status, headers and body. The certificate is put together by hand from DER pieces at every
 * start. The caller has to await `end`, which stops the server before it deletes the folder.
 */
import { execFileSync, spawn } from 'node:child_process'
import { generateKeyPairSync, sign } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

interface Login {
  username: string
  password: string
}

/** A git host on loopback that asks everybody for a name and a password, and holds one empty repository. */
export async function startTestRemote(login: Login) {
  const folder = mkdtempSync(join(tmpdir(), 'git-remote-'))
  const identity = { GIT_AUTHOR_NAME: 'Bo', GIT_COMMITTER_NAME: 'Bo', EMAIL: 'bo@localhost' }
  // With HOME in the temporary folder, the personal git configuration of whoever runs the tests
  // has no influence.
  const environment = { PATH: process.env.PATH, HOME: folder, LC_ALL: 'C', ...identity }
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', join(folder, 'work.git'), ...args], { env: environment, encoding: 'utf8' })
  execFileSync('git', ['init', '-q', '--bare', join(folder, 'work.git')], { env: environment })
  // Makes the first branch `main`, whatever default `git init` has.
  git('symbolic-ref', 'HEAD', 'refs/heads/main')
  // The backend gets no REMOTE_USER, and without one it refuses pushes unless this is set.
  git('config', 'http.receivepack', 'true')

  // For the name `a` and the password `b` this is `Basic YTpi`.
  const expected = `Basic ${Buffer.from(`${login.username}:${login.password}`).toString('base64')}`
  /** Who signed in, wrongly or rightly, as name and password. */
  const logins: string[] = []

  const server = createServer(selfSigned(), (request, response) => {
    const given = request.headers.authorization
    // Git usually asks without a login first and repeats the request after the 401, so that first
    // try leaves no entry.
    if (given) logins.push(Buffer.from(given.slice('Basic '.length), 'base64').toString())
    if (given === expected) return void answerWithGit(folder, request, response)
    response.writeHead(401, { 'www-authenticate': 'Basic realm="git"' }).end()
  })
  // Port 0 lets the system choose a free one, which is known only after `listening`.
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo

  return {
    host: `127.0.0.1:${port}`,
    url: `https://127.0.0.1:${port}/work.git`,
    logins,
    git,
    async end() {
      // Connections that are kept alive would otherwise hold back the `close` event.
      server.closeAllConnections()
      server.close()
      await once(server, 'close')
      rmSync(folder, { recursive: true, force: true })
    },
  }
}

/** Git's own server program speaks CGI. */
async function answerWithGit(
  folder: string,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const { pathname, searchParams } = new URL(request.url!, 'https://host')
  const backend = spawn('git', ['http-backend'], {
    env: {
      PATH: process.env.PATH,
      GIT_PROJECT_ROOT: folder,
      GIT_HTTP_EXPORT_ALL: '1',
      REQUEST_METHOD: request.method,
      PATH_INFO: pathname,
      QUERY_STRING: searchParams.toString(),
      CONTENT_TYPE: request.headers['content-type'] ?? '',
      HTTP_CONTENT_ENCODING: request.headers['content-encoding'] ?? '',
      GIT_PROTOCOL: String(request.headers['git-protocol'] ?? ''),
    },
  })
  request.pipe(backend.stdin)
  const chunks: Buffer[] = []
  for await (const chunk of backend.stdout) chunks.push(chunk)
  const output = Buffer.concat(chunks)
  // The first empty line ends the CGI headers; the four bytes of this mark are skipped when the
  // body is sent.
  const end = output.indexOf('\r\n\r\n')
  for (const line of output.subarray(0, end).toString().split('\r\n')) {
    // The capture group keeps the rest of the line whole: `Status: 404 Not Found` gives `Status`
    // and `404 Not Found`, from which 404 is parsed. Without such a line the status stays 200.
    const [name = '', value = ''] = line.split(/: (.*)/s)
    if (name === 'Status') response.statusCode = Number.parseInt(value, 10)
    else response.setHeader(name, value)
  }
  response.end(output.subarray(end + 4))
}

/** The smallest certificate there is, for a client that was told not to look at it. */
function selfSigned(): { key: string; cert: string } {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  const sequence = (...parts: Buffer[]) => der(0x30, ...parts)
  const ecdsaWithSha256 = sequence(der(0x06, Buffer.from('2a8648ce3d040302', 'hex')))
  const nobody = sequence()
  // Years have two digits here, and X.509 reads 00 to 49 as 2000 to 2049, so these two span the
  // longest time from 2000 on.
  const time = (year: string) => der(0x17, Buffer.from(`${year}0101000000Z`))
  const body = sequence(
    der(0x02, Buffer.from([1])),
    ecdsaWithSha256,
    nobody,
    sequence(time('00'), time('49')),
    nobody,
    publicKey.export({ type: 'spki', format: 'der' }),
  )
  // The signature covers exactly the encoded bytes of `body`. The zero in front says that no bits
  // of the last byte are unused.
  const signature = der(0x03, Buffer.from([0]), sign('sha256', body, privateKey))
  const certificate = sequence(body, ecdsaWithSha256, signature).toString('base64')
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    cert: `-----BEGIN CERTIFICATE-----\n${certificate}\n-----END CERTIFICATE-----\n`,
  }
}

function der(tag: number, ...parts: Buffer[]): Buffer {
  const content = Buffer.concat(parts)
  const size = content.length
  // 100 becomes [100], 200 becomes [0x81, 200] and 300 becomes [0x82, 1, 44]. Two length bytes
  // suffice for content below 65536 bytes.
  const length = size < 128 ? [size] : size < 256 ? [0x81, size] : [0x82, size >> 8, size & 255]
  return Buffer.concat([Buffer.from([tag, ...length]), content])
}

export type TestRemote = Awaited<ReturnType<typeof startTestRemote>>
