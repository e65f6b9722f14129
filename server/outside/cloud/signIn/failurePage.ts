/*
 * Turns the reason for a failed sign-in into a complete HTML page and sends it with a fitting
 * status. The reason picks the status and a pair of title and text, the Accept-Language header
 * picks the language, and the ticket decides what is said about changing the account. The page
 * works without scripts: all it offers are links and plain forms that lead back to the sign-in
 * routes.
 */
import type { FastifyReply, FastifyRequest } from 'fastify'

/** Why a sign-in didn't succeed, as far as the person can do something about it. */
export type SignInFailure =
  | 'expired'
  | 'cancelled'
  | 'refused'
  | 'unreachable'
  | 'taken'
  | 'outdated'
  | 'left'
  | 'unreadable'
  | 'failed'

/**
 * The order counts, since the page takes the pair apart by position.
 */
type Words = readonly [title: string, text: string]

/**
 * As a Record over all failures, this table stops compiling when a new one is added without a
 * status. The three with 409 are conflicts with what the installation has stored, which signing in
 * again doesn't settle by itself.
 */
const STATUS: Record<SignInFailure, number> = {
  expired: 400,
  cancelled: 400,
  refused: 401,
  unreachable: 503,
  taken: 409,
  outdated: 409,
  left: 403,
  unreadable: 409,
  failed: 500,
}

/**
 * `satisfies` checks that no failure lacks its words, and unlike a type annotation it keeps the
 * exact texts as types.
 */
const CHINESE = {
  expired: ['登录已失效', '这次登录用时过长，或者不是在这个浏览器里开始的。请重新登录。'],
  cancelled: ['登录没有完成', '企业云没有确认这次登录。可以重新登录，或换一个账号。'],
  refused: [
    '企业云拒绝了这次登录',
    '这个账号目前不能使用这里的工作台。请重新登录；如果仍然不行，请联系管理员。',
  ],
  unreachable: ['暂时连不上企业云', '请检查网络，稍后再试。已有的数据不受影响。'],
  taken: ['这个工作台属于另一个账号', '它现在绑定的是另一位员工的企业账号，或者它在企业云的登记已经失效。'],
  outdated: ['这个工作台需要重新连接企业云', '企业云不再接受它保存的登记。从较早的备份恢复以后，常会这样。'],
  left: [
    '请在运行工作台的那台电脑上登录',
    '这里已经有人用过，但还没有绑定企业账号。第一次企业登录只能在那台电脑上完成，或者请联系管理员。',
  ],
  unreadable: ['保存的企业凭据无法读取', '可能是加密密钥换过了。恢复原来的密钥后，可以照常登录。'],
  failed: ['登录没有成功', '工作台处理这次登录时出错，详情在服务日志里。请重新登录。'],
} as const satisfies Record<SignInFailure, Words>

const ENGLISH = {
  expired: [
    'This sign-in is no longer valid',
    'It took too long, or was begun in another browser. Please sign in again.',
  ],
  cancelled: [
    'The sign-in was not completed',
    'The cloud did not confirm it. Sign in again, or use another account.',
  ],
  refused: [
    'The cloud refused this sign-in',
    'This account cannot use this workspace now. Sign in again; if that does not help, ask your administrator.',
  ],
  unreachable: [
    'The cloud cannot be reached',
    'Check the network and try again later. Your data is not affected.',
  ],
  taken: [
    'This workspace belongs to another account',
    'It is bound to the account of another employee, or the cloud no longer knows it.',
  ],
  outdated: [
    'This workspace has to be connected to the cloud anew',
    'The cloud no longer accepts its credentials. That is usual after an older backup was restored.',
  ],
  left: [
    'Sign in on the computer that runs the workspace',
    'People have worked here, and it belongs to nobody yet. The first sign-in takes somebody at that computer, or your administrator.',
  ],
  unreadable: [
    'The stored credentials cannot be read',
    'The encryption key may have been replaced. With the former key back, you can sign in as before.',
  ],
  failed: [
    'The sign-in did not succeed',
    'The workspace failed while signing you in; its log says why. Please sign in again.',
  ],
} as const satisfies Record<SignInFailure, Words>

/**
 * The keys serve twice: they select the words and become the `lang` attribute of the page. Both
 * languages need the same entries, since the page reads them without knowing which one it has.
 */
const LANGUAGES = {
  'zh-CN': {
    failures: CHINESE,
    again: '重新登录',
    reconnection:
      '如果这是你的工作台，重新连接后就能接着用：文件、保存的密码、待发的邮件和交办过的工作都会保留。',
    reconnect: '重新连接并登录',
    otherAccount: '换一个账号登录',
    consequence:
      '你可以改用自己的账号：原来的账号会在这里退出登录，这里的工作空间和文件都会保留，由之后登录的账号使用。在这里保存的密码、待发的邮件和交办过的工作不会保留，用原来的账号重新登录也找不回来。',
    confirm: '解除绑定并重新登录',
    elsewhere: '要改用别的账号，请在运行工作台的那台电脑上打开登录页，或联系管理员。',
  },
  en: {
    failures: ENGLISH,
    again: 'Sign in again',
    reconnection:
      'If it is yours, connect it and go on: files, saved passwords, mails that wait and the works that you have given away all stay.',
    reconnect: 'Connect and sign in',
    otherAccount: 'Use another account',
    consequence:
      'You can use your own account instead: the present one is signed out here, and all workspaces and files stay, for whoever signs in next. Saved passwords, mails that wait and the works that were given away do not stay, not even for the present account.',
    confirm: 'Release it and sign in',
    elsewhere:
      'To use another account, open the sign-in page on the computer that runs the workspace, or ask your administrator.',
  },
} as const

/** A ticket lets the person release the installation from its present account, once. */
export function answerFailure(
  request: FastifyRequest,
  reply: FastifyReply,
  failure: SignInFailure,
  ticket?: string | null,
): FastifyReply {
  // Only the first language in the header counts, not its weights: "en-US,en;q=0.9" gives English,
  // while "de,en;q=0.8" gives Chinese, as does a missing header.
  const language = /^\s*en\b/i.test(request.headers['accept-language'] ?? '') ? 'en' : 'zh-CN'
  const words = LANGUAGES[language]
  const [title, text] = words.failures[failure]
  // The ticket has three states. A text gives the form that releases the installation, null gives
  // the advice to go to the computer that runs it, and undefined leaves the whole part out further
  // down. Here null and undefined still look alike, so the check in the page is needed: without
  // it, an expired sign-in, say, could come with advice on changing the account.
  const release = ticket
    ? `<p>${words.consequence}</p>
<form method="post" action="/api/auth/kavro/rebind">
<input type="hidden" name="ticket" value="${ticket}"><button>${words.confirm}</button>
</form>`
    : `<p>${words.elsewhere}</p>`
  // Only outdated credentials can be mended by enrolling anew, so no other failure offers it. This
  // doesn't depend on the ticket: both forms can stand on one page, the one that keeps everything
  // first.
  const reconnection =
    failure === 'outdated'
      ? `<p>${words.reconnection}</p>
<form method="post" action="/api/auth/kavro/reconnect"><button>${words.reconnect}</button></form>`
      : ''
  // What is put in here from the tables is fixed text and goes in without escaping, so words added
  // there must be valid HTML. The second link asks for a fresh login, since the cloud might
  // otherwise go on with the account it still remembers.
  const page = `<!doctype html>
<html lang="${language}">
<meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>${title}</title>
<style>body{font:16px/1.6 system-ui,sans-serif;max-width:32em;margin:4em auto;padding:0 1em}button{font:inherit;padding:.4em 1em}</style>
<h1>${title}</h1>
<p>${text}</p>
${reconnection}
${ticket === undefined ? '' : release}
<p><a href="/api/auth/kavro/login">${words.again}</a> · <a href="/api/auth/kavro/login?prompt=login">${words.otherAccount}</a></p>
</html>
`
  // The page may carry a ticket that works once, so no cache may keep it. The policy shuts out
  // scripts, images and other sources; 'unsafe-inline' is there for the style element above, which
  // would have no effect without it. No other page may show this one in a frame, where its buttons
  // could be pressed unawares. `default-src` doesn't extend to the targets of forms, so they need
  // no entry of their own to work.
  return (
    reply
      .code(STATUS[failure])
      .type('text/html; charset=utf-8')
      .header('cache-control', 'no-store')
      // No word on forms: the one here ends, over redirects, on the cloud's own pages.
      .header(
        'content-security-policy',
        "default-src 'none'; style-src 'unsafe-inline'; base-uri 'none'; frame-ancestors 'none'",
      )
      .send(page)
  )
}
