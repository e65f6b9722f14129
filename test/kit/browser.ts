export interface OpenedPage {
  /** Where the redirects have ended. */
  address: string
  status: number
  text: string
}

/** As much of a browser as a sign-in needs: it follows redirects and keeps cookies. */
export interface Browser {
  open(address: string, form?: Record<string, string>): Promise<OpenedPage>
}

export function openBrowser(headers: Record<string, string> = {}): Browser {
  const cookies = new Map<string, string>()

  return {
    async open(address, form) {
      let next = address
      let body = form && new URLSearchParams(form)
      for (;;) {
        const cookie = [...cookies].map((pair) => pair.join('=')).join('; ')
        const response = await fetch(next, {
          redirect: 'manual',
          headers: { ...headers, cookie },
          ...(body && { method: 'POST', body }),
        })
        for (const line of response.headers.getSetCookie()) {
          const [, name, value] = /^([^=]+)=([^;]*)/.exec(line)!
          if (/max-age=0\b/i.test(line)) cookies.delete(name!)
          else cookies.set(name!, value!)
        }
        const location = response.headers.get('location')
        if (!location) return { address: next, status: response.status, text: await response.text() }
        next = new URL(location, next).href
        body = undefined
      }
    },
  }
}

/** Signs in as whoever is signed in at the organisation's cloud, and answers the token that the page gets. */
export async function signInThroughCloud(serverUrl: string, browser = openBrowser()): Promise<string> {
  const { address, text } = await browser.open(`${serverUrl}/api/auth/kavro/login`)
  const token = address.startsWith(`${serverUrl}/app?token=`) && new URL(address).searchParams.get('token')
  if (!token) throw new Error(`The sign-in ended at ${address}:\n${text}`)
  return token
}
