import type { FastifyReply, FastifyRequest } from 'fastify'
import { recordOf } from '../../../base/data/jsonValues.ts'
import { AppError, messageOf } from '../../../base/errors.ts'
import { badRequest, isBadRequest } from '../errors.ts'
import type { RemoteCredential } from '../remotes/remoteCredentials.ts'

export const GIT_PATH = '/api/git'

/** What a request says: in its address when it reads, in its body when it changes something. */
export function fieldsOf({ method, query, body }: FastifyRequest): Record<string, unknown> {
  return recordOf(method === 'GET' ? query : body)
}

/** The named fields, each a text that isn't empty; when one is missing the page is told so in these words. */
export function textsOf<Name extends string>(
  request: FastifyRequest,
  names: readonly Name[],
  message: string,
): Record<Name, string> {
  const fields = fieldsOf(request)
  const texts = names.map((name) => [name, fields[name]])
  if (texts.some(([, text]) => typeof text !== 'string' || text === '')) throw badRequest(message)
  return Object.fromEntries(texts)
}

export function filesOf(request: FastifyRequest, message: string): string[] {
  const { files } = fieldsOf(request)
  const isList = Array.isArray(files) && files.length > 0 && files.every((file) => typeof file === 'string')
  if (!isList) throw badRequest(message)
  return files
}

export function optionalText(value: unknown): string | null {
  return typeof value === 'string' && value !== '' ? value : null
}

/** People are told what git or the disk says; other failures are ours and stay in the log. */
export function tellFailure(error: unknown, _request: FastifyRequest, reply: FastifyReply): FastifyReply {
  return reply.code(isToldWith400(error) ? 400 : 500).send(wordsOf(error))
}

/** The option of routes whose failures the panel shows in place of what it asked for. */
export const telling200 = {
  errorHandler(error: unknown, _request: FastifyRequest, reply: FastifyReply): FastifyReply {
    return reply.code(isToldWith400(error) ? 400 : 200).send(wordsOf(error))
  },
}

function wordsOf(error: unknown): object {
  if (error instanceof AppError) return { error: error.message, ...error.details }
  if (typeof (error as NodeJS.ErrnoException).errno === 'number') return { error: messageOf(error) }
  throw error
}

const isToldWith400 = (error: unknown) => error instanceof AppError && isBadRequest(error)

/** How git is to sign in to the remote of the request; null when it says nothing of it. */
export function credentialOf(request: FastifyRequest): RemoteCredential | null {
  const { authType, username, credential } = fieldsOf(request)
  if (typeof authType !== 'string' || authType === '') return null
  return { authType, username: optionalText(username), credential: optionalText(credential) }
}
