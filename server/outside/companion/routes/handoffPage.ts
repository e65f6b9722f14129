/*
 * Answers a failed handoff either by a redirect that carries the failure's code to the app, or by
 * a small page with words for it.
 */
import type { FastifyReply } from 'fastify'
import { REDIRECT_ALLOWLIST } from '../../../../contracts/body/bodyProtocol.ts'
import type { HandoffFailure } from '../bodies/pairing.ts'

const WORDS: Record<HandoffFailure, string> = {
  invalid_request: '这次连接的信息不完整，请回到手机上重新开始。',
  redirect_not_allowed: '这个连接不是从 Oza 应用开始的，请在手机上打开 Oza 再试。',
  pairing_unavailable: '工作台暂时不能连接设备，请稍后再试。',
  exchange_failed: '企业云没有确认这次登录，请回到手机上重新登录。',
  not_this_instance:
    '这个工作台属于另一个账号，请用它主人的企业账号登录。如果你就是主人，请先在电脑上重新登录一次工作台。',
}

/** The app tells its user in its own words; a browser that can't go back to it shows this page. */
export function answerHandoffFailure(
  reply: FastifyReply,
  redirect: string,
  failure: HandoffFailure,
): FastifyReply {
  // The address has to equal one on the list, not just begin like it. Any other gets the page, so
  // nobody is sent to an unlisted place.
  if (REDIRECT_ALLOWLIST.includes(redirect) && failure !== 'redirect_not_allowed') {
    return reply.redirect(`${redirect}?kavro_error=${encodeURIComponent(failure)}`)
  }
  const page = `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8"><meta name="viewport" content="width=device-width, initial-scale=1">
<title>没能连上</title>
<style>body{font:16px/1.6 system-ui,sans-serif;max-width:32em;margin:4em auto;padding:0 1em}</style>
<h1>没能连上</h1>
<p>${WORDS[failure]}</p>
</html>
`
  // The status is 400 for every failure. The policy forbids loading anything and allows inline
  // style only, which the style block above needs.
  return reply
    .code(400)
    .type('text/html; charset=utf-8')
    .header(
      'content-security-policy',
      "default-src 'none'; style-src 'unsafe-inline'; frame-ancestors 'none'",
    )
    .send(page)
}
