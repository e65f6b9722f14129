/** A page of its own, since nothing can be asked of a server that may be what failed. */
export function loadFailurePage(appUrl: string, errorDescription: string): string {
  // Everything is forbidden except inline styles, which the page's own style block needs; scripts
  // can't run.
  const policy =
    "default-src 'none'; style-src 'unsafe-inline'; base-uri 'none'; navigate-to http://127.0.0.1:*"
  const html = `<!doctype html>
<html lang="zh-CN">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${policy}">
<title>KavroTembry 界面恢复</title>
<style>
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; font: 15px/1.7 system-ui, sans-serif; color: #222; background: #fff }
  main { max-width: 32rem; padding: 2rem }
  h1 { font-size: 1.4rem }
  code { display: block; margin: 1rem 0; color: #666; overflow-wrap: anywhere }
  a { display: inline-block; padding: .5rem 1.2rem; border-radius: .5rem; color: #fff; background: #222; text-decoration: none }
</style>
</head>
<body>
<div id="root"><main>
<h1>界面加载失败</h1>
<p>后台服务没有被判定为崩溃，可以重新载入一个全新的界面进程。</p>
<code>${escapeHtml(errorDescription || '主界面资源加载失败。')}</code>
<a href="${escapeHtml(appUrl)}">重新载入</a>
</main></div>
</body>
</html>`
  // The encoding is needed because the styles contain '#', which would otherwise end the data and
  // begin a fragment.
  return `data:text/html;charset=utf-8,${encodeURIComponent(html)}`
}

const REFERENCES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
}

/**
 * One pass replaces each character once, so the '&' of an inserted reference isn't escaped again:
 * '<refused>' becomes '&lt;refused&gt;'. Quotes are included because the address stands inside an
 * attribute.
 */
const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (character) => REFERENCES[character]!)
