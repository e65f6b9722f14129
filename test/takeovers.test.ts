/*
 * Lets one installation pass between a person who works locally and members who sign in through
 * the cloud, in an order drawn from a seed. `startHouse` keeps the server, the present account,
 * the tokens and the sessions of each person. In every step somebody talks and leaves one turn
 * running and one message waiting, then the installation changes hands. After that the old page
 * must be closed, the list must hold exactly the present person's sessions, tokens of other
 * accounts must fail, and the waiting message must not have reached the model.
 */
import { expect, test } from 'vitest'
import { openBrowser } from './kit/browser.ts'
import type { ChatSocket } from './kit/chatSocket.ts'
import { openConversation } from './kit/conversation.ts'
import { startScriptedCloud } from './kit/scriptedCloud.ts'
import { type Script, simpleConversation, startScriptedModel } from './kit/scriptedModel.ts'
import { startServer } from './kit/startServer.ts'

const ENDLESS = 'Think about it for ever'
const WAITING = 'Words that were still waiting'
const LOCAL = 'local'
const MEMBERS = ['anna', 'ben', 'chen']
/** Whoever has worked alone is the first member as well, and keeps what was said. */
const personOf = (account: string) => (account === LOCAL ? MEMBERS[0]! : account)

/** The same choices for the same seed. */
function createChoice(seed: number) {
  // Needs a positive seed, as zero would stay zero for ever. Seed 4 gives 193,084 first: of three
  // options that is index 1, as 193,084 % 3 is 1. The products stay far below 2 ** 53 and so are
  // exact.
  let state = seed
  return <T>(options: readonly T[]): T => {
    state = (state * 48_271) % 2_147_483_647
    return options[state % options.length]!
  }
}

/** An installation in which one person after the other works, sometimes through the cloud and sometimes without. */
async function startHouse(choose: ReturnType<typeof createChoice>) {
  // `talk` puts a new function here each time. The script therefore calls it through an arrow
  // function, which looks it up when the request comes in.
  let thinks = () => {}
  const script: Script = (request) =>
    request.said.endsWith(ENDLESS) ? () => thinks() : simpleConversation(request)
  const model = await startScriptedModel(script)
  const cloud = await startScriptedCloud({ ai: { api_key: 'sk', base_url: model.url } })
  // Local work is booked under the first member, so there is no set for `local`.
  const said = new Map(MEMBERS.map((person) => [person, new Set<string>()]))
  /** To whom the installation belongs at the cloud. */
  let owner = MEMBERS[0]!

  // The methods speak of `house` and not of `this`, because the test takes some of them out and
  // calls them on their own.
  const house = {
    model,
    server: await startServer({ ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'sk' }),
    key: '',
    present: LOCAL,
    tokens: [] as { account: string; token: string }[],
    /** What the person who is here now has talked about. */
    ownSessions: () => said.get(personOf(house.present)),

    /** One turn is over, one runs, and a message waits for it. */
    async talk(): Promise<ChatSocket> {
      const page = await house.server.openSocket()
      const talk = openConversation(page, house.key)
      await talk.say('good morning').ended
      house.ownSessions()!.add(talk.sessionId!)
      // Has to be set up before the endless message is sent, or the model's signal could come too
      // early and be lost.
      const isThinking = new Promise<void>((resolve) => {
        thinks = resolve
      })
      talk.say(ENDLESS)
      await isThinking
      // Sent only when the model is known to be busy, so that it has to wait behind the running
      // turn.
      talk.say(WAITING)
      return page
    },

    async signIn(account: string): Promise<void> {
      house.present = account
      // Old tokens are kept on purpose, to be tried again after later changes.
      house.tokens.push({ account, token: await house.server.signIn() })
    },

    async switchCloud(): Promise<void> {
      // Read before `signIn` changes who is present; the last line still needs the old state.
      const isOn = house.present !== LOCAL
      await house.server.stop()
      house.server = await house.server.restart(isOn ? { KAVRO_CLOUD_URL: '' } : cloud.variables)
      cloud.member = { sub: owner, org_id: `org-of-${owner}` }
      await house.signIn(isOn ? LOCAL : owner)
    },

    async takeOver(): Promise<void> {
      // The present owner is left out, so the installation really goes to somebody else.
      owner = choose(MEMBERS.filter((member) => member !== owner))
      cloud.member = { sub: owner, org_id: `org-of-${owner}` }
      const browser = openBrowser()
      const { text } = await browser.open(`${house.server.url}/api/auth/kavro/login`)
      // The login of a member who is not the owner answers with a page that carries a ticket.
      // Sending it back confirms the takeover; without one the test fails right here.
      const ticket = /name="ticket" value="([^"]+)"/.exec(text)![1]!
      await browser.open(`${house.server.url}/api/auth/kavro/rebind`, { ticket })
      await house.signIn(owner)
    },

    async end(): Promise<void> {
      await house.server.stop()
      await Promise.all([cloud.close(), model.close()])
    },
  }
  await house.signIn(LOCAL)
  house.key = (await house.server.addWorkspace('reports')).key
  return house
}

// The two seeds run side by side, each with its own house and choice. The limit is five minutes.
test.concurrent.each([4, 5])(
  'an installation changes hands again and again (seed %i)',
  async (seed) => {
    const choose = createChoice(seed)
    const house = await startHouse(choose)
    const { switchCloud, takeOver, model } = house
    let way = LOCAL
    try {
      for (let step = 0; step < 5; step++) {
        const page = await house.talk()
        // From local work the only way is into the cloud. Otherwise a takeover is listed twice and
        // so is twice as likely. Seed 4 begins with local, anna, ben: index 1 is a takeover, and
        // the next number, 730,423,176, is even and picks the first of the two others.
        await (house.present === LOCAL ? switchCloud() : choose([switchCloud, takeOver, takeOver])())
        way += `, ${house.present}`
        await page.closed

        const { sessions } = await house.server.json('GET', `/api/projects/${house.key}/sessions`)
        const listed = new Set(sessions.map(({ id }: { id: string }) => id))
        // Equality works both ways: no session of one's own may be lost and none of another
        // person's may show.
        expect(listed, way).toEqual(house.ownSessions())
        for (const { account, token } of house.tokens) {
          const headers = { authorization: `Bearer ${token}` }
          const { ok } = await fetch(`${house.server.url}/api/auth/user`, { headers })
          // Goes by account and not by age: an older token has to work again once its account is
          // back.
          expect(ok, `${account} after ${way}`).toBe(account === house.present)
        }
        // Covers all requests since the beginning, so a waiting message that is sent late is
        // noticed in a later step.
        const asked = JSON.stringify(model.requests.map(({ body }) => body))
        expect(asked.includes(WAITING), way).toBe(false)
      }
    } finally {
      await house.end()
    }
  },
  300_000,
)
