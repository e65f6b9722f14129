/*
 * Drives the settings service over real files: the settings document, the JSON file of provider
 * keys, and the file the desktop shell shares, with its backup. A test calls `begin`, which
 * replaces the shared `t`, then writes documents by hand or saves through the service, and
 * compares the answer with what is on disk. Several tests make writes fail partway, to show that
 * an address and its key change together or not at all. The helpers read `t` when they are called,
 * so `begin` must come first, and the hook ends only the latest environment; a test that begins
 * repeatedly ends the earlier ones itself.
 */
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { afterEach, describe, expect, test } from 'vitest'
import type { Variables } from '../../base/processes/processes.ts'
import type { TestEnvironment } from '../../base/testEnvironment.ts'
import { desktopSettingsPaths } from './desktopSettings.ts'
import type { GlobalSettings } from './globalSettings.ts'
import { createSettings } from './index.ts'
import {
  KAVRO_CLOUD_PROVIDER_ID as CLOUD,
  DEEPSEEK_PROVIDER_ID as DEEPSEEK,
  MINIMAX_PROVIDER_ID as MINIMAX,
  VOLCENGINE_PROVIDER_ID as VOLCENGINE,
  ZHIPU_PROVIDER_ID as ZHIPU,
} from './providerPresets.ts'
import { createTestSettings } from './testSettings.ts'

let t: ReturnType<typeof createTestSettings>
/**
 * Answers the service for short. A variable that holds it stays with the old environment after
 * another `begin`, while `t.settings` follows the new one.
 */
const begin = (variables?: Variables) => {
  t = createTestSettings(variables)
  return t.settings
}
afterEach(() => t.env.end())

const entryOf = (settings: Pick<GlobalSettings, 'agent'>, id: string) =>
  settings.agent.providers.find((provider) => provider.id === id)
/**
 * A function, since the folder changes with each `begin`.
 */
const secretsFile = () => join(t.env.paths.getSorvaneDir(), 'secrets', 'ai-providers.json')

describe('reading the document', () => {
  test('completes whatever was stored', async () => {
    const settings = begin()
    // With nothing stored, the five presets are listed in a fixed order, switched off, and the
    // time of the last update is the epoch.
    const fresh = await settings.loadGlobalSettings()
    expect(fresh).toMatchObject({ agent: { activeProviderId: null }, updatedAt: '1970-01-01T00:00:00.000Z' })
    expect(fresh.agent.providers.map(({ id, enabled }) => [id, enabled])).toEqual(
      [CLOUD, ZHIPU, VOLCENGINE, MINIMAX, DEEPSEEK].map((id) => [id, false]),
    )

    await t.env.end()
    begin()
    // Each entry breaks a different rule: one is no object, two ids occur twice, one has no id,
    // and several values are empty or of the wrong type.
    await t.writeDocument({
      agent: {
        activeProviderId: 'mine',
        runtime: {
          agentLivenessTimeoutMs: 90_000,
          snapshotRunPreTimeoutMs: 1e12,
          snapshotRunSafetyNet: false,
        },
        providers: [
          'nonsense',
          { id: CLOUD, status: 'coming_soon', authType: 'managed', baseUrl: '' },
          { id: DEEPSEEK, label: 'earlier' },
          { id: DEEPSEEK, label: 'later', model: '', baseUrl: 'https://relay.test/v1/' },
          { id: 'mine', type: 'custom', label: 'first', capabilities: { supportsVision: 'yes' } },
          { id: 'mine', type: 'custom', label: 'second' },
          { type: 'Open Router', enabled: true },
          { id: 'old', type: 'gaccode' },
        ],
      },
      ui: { theme: 'dark' },
    })
    const loaded = await t.settings.loadGlobalSettings()
    const { providers, runtime, activeProviderId } = loaded.agent
    // Presets come first, in their own order, even those the document doesn't name. The text and
    // the `gaccode` entry are dropped, and the entry without an id gets one from its type: 'Open
    // Router' becomes `provider_open_router`.
    expect(providers.map(({ id }) => id)).toEqual([
      ...[CLOUD, ZHIPU, VOLCENGINE, MINIMAX, DEEPSEEK],
      ...['mine', 'provider_open_router'],
    ])
    expect(entryOf(loaded, CLOUD)).toMatchObject({ status: 'active', authType: 'api_key' })
    // An empty address gives way to the preset's, whereas the empty model of the next entry is
    // kept as it is.
    expect(entryOf(loaded, CLOUD)?.baseUrl).toBe(entryOf(fresh, CLOUD)?.baseUrl)
    expect(entryOf(loaded, DEEPSEEK)).toMatchObject({
      label: 'later',
      model: '',
      authType: 'api_key',
      baseUrl: 'https://relay.test',
    })
    expect(entryOf(loaded, 'mine')).toMatchObject({
      label: 'first',
      authType: 'bearer',
      capabilities: { anthropicCompatible: true, supportsVision: null },
    })
    // The one that was chosen is switched off, so the first that is on takes over.
    expect(activeProviderId).toBe('provider_open_router')
    // The older name `agentLivenessTimeoutMs` is still read. 1e12 ms, more than 31 years, falls
    // back to the default, and a stored false is not mistaken for an absent value.
    expect(runtime).toMatchObject({
      livenessTimeoutMs: 90_000,
      snapshotRunPreTimeoutMs: fresh.agent.runtime.snapshotRunPreTimeoutMs,
      snapshotRunSafetyNet: false,
      snapshotOutcomeCard: true,
    })
    expect(loaded.ui).toEqual({ theme: 'dark' })
  })

  test('a document that could not be read is never replaced by its stand-in', async () => {
    const settings = begin()
    await settings.saveSettingsFromClient({ providerSecrets: { [DEEPSEEK]: 'sk-1' } })
    await writeFile(t.documentPath, '{"agent": {"providers": [{"id": "precious"')
    // Outlives the short memory of the last read.
    const later = createTestSettings({ WORKSPACE_PATH: t.env.root })
    try {
      // Answering the page can itself store a newly chosen provider, as a test further down shows.
      // Here it must not, or the damaged text would be overwritten by defaults.
      const { config } = await later.settings.serializeSettingsForClient()
      expect(config.agent.activeProviderId).toBeNull()
      expect(await readFile(t.documentPath, 'utf8')).toContain('precious')

      // A save may go on, because it first moves the damaged text to a copy beside the document.
      await later.settings.saveSettingsFromClient({ diagnostics: { logLevel: 'debug' } })
      expect((await t.readDocument()).diagnostics).toEqual({ logLevel: 'debug' })
      const copy = (await readdir(dirname(t.documentPath))).find((name) => name.includes('damaged'))
      expect(await readFile(join(dirname(t.documentPath), copy!), 'utf8')).toContain('precious')

      // A directory in the document's place can't be set aside as damaged text, so even a save
      // that changes nothing is refused.
      await rm(t.documentPath)
      await mkdir(t.documentPath)
      await expect(later.settings.saveSettingsFromClient({})).rejects.toThrow('EISDIR')
    } finally {
      // The hook knows only `t`, so this second environment has to be ended here.
      await later.env.end()
    }
  })
})

describe('saving from the page', () => {
  test('sends tokens to the secret store and nowhere else', async () => {
    const settings = begin()
    // Four ways to send a key, and one is stored. The token inside the entry is ignored, `secrets`
    // wins over `providerSecrets` and is trimmed, and the DeepSeek key is left out, as the list
    // sent with it has no such entry.
    const saved = await settings.saveSettingsFromClient({
      config: {
        agent: {
          activeProviderId: 'mine',
          providers: [
            { id: 'mine', label: 'Mine', enabled: true, baseUrl: 'https://m.example', token: 'sk-inside' },
          ],
        },
      },
      secrets: { mine: { token: ' sk-mine ' } },
      providerSecrets: { mine: 'sk-loses', [DEEPSEEK]: 'sk-of-no-sent-entry' },
    })
    expect(entryOf(saved.config, 'mine')).toMatchObject({ secretConfigured: true, secretSource: 'file' })
    expect(saved.config.agent.activeProviderId).toBe('mine')
    // The keys share the prefix `sk-`, so one search covers both the answer and the document.
    expect(`${JSON.stringify(saved)}${JSON.stringify(await t.readDocument())}`).not.toContain('sk-')
    expect(JSON.parse(await readFile(secretsFile(), 'utf8'))).toEqual({
      'secret://agent/mine/token#https://m.example': 'sk-mine',
    })

    // An empty key sent for the same provider outweighs the wish to clear it, so the stored one
    // stays. The next save sends the wish alone, and the key goes.
    const untouched = await settings.saveSettingsFromClient({
      providerSecrets: { mine: '' },
      clearSecrets: ['mine'],
    })
    expect(entryOf(untouched.config, 'mine')).toMatchObject({ label: 'Mine', secretConfigured: true })
    const cleared = await settings.saveSettingsFromClient({ clearSecrets: ['mine'] })
    expect(entryOf(cleared.config, 'mine')).toMatchObject({ secretConfigured: false })

    // Whoever has the installation next pays for themselves.
    await settings.saveSettingsFromClient({ providerSecrets: { mine: 'sk-anew' } })
    const kept = JSON.parse(await readFile(secretsFile(), 'utf8'))
    // Adds a key whose provider is no longer listed. The clearing has to empty the file itself;
    // going by the list of providers would leave this one behind.
    await writeFile(secretsFile(), JSON.stringify({ ...kept, 'secret://agent/long gone/token': 'sk-former' }))
    await t.env.departures.owner.tell({ orgId: null, sub: null })
    expect(JSON.parse(await readFile(secretsFile(), 'utf8'))).toEqual({})
    expect(entryOf(await settings.loadGlobalSettings(), 'mine')).toMatchObject({ label: 'Mine' })
  })

  test('saves that overlap keep what each of them changed', async () => {
    const settings = begin()
    // None waits for another, and each changes a different section. A save that wrote back the
    // document as it was at its start would undo its neighbours.
    await Promise.all([
      settings.saveSettingsFromClient({ diagnostics: { logLevel: 'debug' } }),
      settings.saveSettingsFromClient({ agent: { runtime: { debug: true } } }),
      settings.saveSettingsFromClient({ ui: { theme: 'dark' } }),
    ])
    expect(await settings.loadGlobalSettings()).toMatchObject({
      diagnostics: { logLevel: 'debug' },
      agent: { runtime: { debug: true } },
      ui: { theme: 'dark' },
    })
  })
})

test('the log takes as much as people want, also after a restart', async () => {
  // Tries the four levels in turn and answers those that got through. The array is emptied in
  // place, because the environment goes on writing to the same one.
  const wroteAtEachLevel = ({ debug, log, logged }: TestEnvironment) => {
    logged.length = 0
    debug('a')
    for (const level of ['info', 'warn', 'error'] as const) log[level]('a')
    return logged.join()
  }
  const settings = begin()
  // Capitals don't matter in a level. The unknown `loud` below counts as `info`, rather than
  // leaving `debug` in force.
  await settings.saveSettingsFromClient({ diagnostics: { logLevel: 'Debug' } })
  expect(wroteAtEachLevel(t.env)).toBe('debug a,info a,warn a,error a')
  await settings.saveSettingsFromClient({ diagnostics: { logLevel: 'loud' } })
  expect(wroteAtEachLevel(t.env)).toBe('info a,warn a,error a')
  await settings.saveSettingsFromClient({ diagnostics: { logLevel: 'warn' } })

  const later = createTestSettings({ WORKSPACE_PATH: t.env.root })
  try {
    // Loading is enough to put the stored level in force; this second service saves nothing.
    await later.settings.loadGlobalSettings()
    expect(wroteAtEachLevel(later.env)).toBe('warn a,error a')
  } finally {
    await later.env.end()
  }
})

describe('a key goes to nobody but the service for which it was entered', () => {
  const GATEWAY = 'https://gateway.internal'
  // Saves a list of one active entry. An empty token means that the key stays as it is, and `more`
  // comes last, so it can add to the request or replace parts of it.
  const saveEntry = (entry: object, token = '', more = {}) =>
    t.settings.saveSettingsFromClient({
      agent: { activeProviderId: ZHIPU, providers: [{ id: ZHIPU, enabled: true, ...entry }] },
      providerSecrets: { [ZHIPU]: token },
      ...more,
    })
  // The address and key that a run would get, read together, because either alone could look right
  // while the pair is wrong. Without a usable provider it answers `['', undefined]`.
  const inForce = async () => {
    const { baseUrl, env } = await t.settings.resolveAiConfig()
    return [baseUrl, env.ANTHROPIC_AUTH_TOKEN]
  }
  // The stored keys without their references, and an empty list when there is no file yet.
  const keptKeys = async () =>
    Object.values(JSON.parse(await readFile(secretsFile(), 'utf8').catch(() => '{}')))

  test('after the settings were damaged', async () => {
    begin()
    await saveEntry({ baseUrl: GATEWAY }, 'sk-internal')
    await writeFile(t.documentPath, '{"agent": ')
    // This save sets the damaged document aside, and the address is lost with it. The key is still
    // in the store, but it must not be used for the preset's own address.
    await t.settings.saveSettingsFromClient({ ui: { theme: 'dark' } })
    expect(await inForce()).toEqual(['', undefined])
    // Entering the address again is enough to find the key. The slash at its end makes no
    // difference to the search, though it stays in the address.
    await saveEntry({ baseUrl: `${GATEWAY}/` })
    expect(await inForce()).toEqual([`${GATEWAY}/`, 'sk-internal'])
  })

  test('which may have been written with the version of its protocol', async () => {
    begin()
    // The loaded address loses its `/v1`, so a reference made from it would no longer match this
    // one. The key must still be found under the name it was stored with.
    const secretRef = `secret://agent/${ZHIPU}/token#${GATEWAY}/v1`
    const entry = { id: ZHIPU, enabled: true, baseUrl: `${GATEWAY}/v1`, secretRef }
    await t.writeDocument({ agent: { activeProviderId: ZHIPU, providers: [entry] } })
    await mkdir(dirname(secretsFile()), { recursive: true })
    await writeFile(secretsFile(), JSON.stringify({ [secretRef]: 'sk-internal' }))
    expect(await inForce()).toEqual([GATEWAY, 'sk-internal'])
  })

  test('when a change of both can’t be saved', async () => {
    begin({ KAVRO_DESKTOP_USER_DATA_DIR: 'replaced below' })
    const shell = join(t.env.root, 'shell')
    // The folder lies under the root, which exists only once `begin` has run, so the variable is
    // set afterwards.
    t.env.variables.KAVRO_DESKTOP_USER_DATA_DIR = shell
    await saveEntry({ baseUrl: GATEWAY }, 'sk-old')
    // A directory in place of the shell's file makes the next saves fail. Removing the file first
    // also proves that the save before had written it.
    await rm(join(shell, 'desktop-settings.json'))
    await mkdir(join(shell, 'desktop-settings.json'))
    await expect(saveEntry({ baseUrl: 'https://new.example' }, 'sk-new')).rejects.toThrow()
    // Here only the key differs. It must not slip into the store ahead of a save that then fails,
    // so the old pair is expected after both attempts.
    await expect(saveEntry({ baseUrl: GATEWAY }, 'sk-new')).rejects.toThrow()
    expect([await inForce(), await keptKeys()]).toEqual([[GATEWAY, 'sk-old'], ['sk-old']])
  })

  /** The disk is full once this was written so many times. */
  const fillDiskAfter = (writes: number) => {
    // The original is kept for the wrapper to call and for the function answered below to put
    // back. That one reads `t` when called, so it must run before the next `begin`.
    const { update } = t.env.stateFiles
    t.env.stateFiles.update = (path, change, options) =>
      update(
        path,
        async (stored) => {
          const next = await change(stored)
          // Counted after the change has answered, so one that answers undefined, and writes
          // nothing, costs nothing. With 2, two writes pass and the third fails, as do those after
          // it, since the count goes on below zero.
          if (next !== undefined && writes-- <= 0) throw new Error('ENOSPC: no space left on device')
          return next
        },
        options,
      )
    return () => {
      t.env.stateFiles.update = update
    }
  }

  test.each([
    ['a first key', null, GATEWAY],
    ['a new key', 'sk-old', GATEWAY],
    ['another address with its key', 'sk-old', 'https://new.example'],
  ])('when the disk fills while %s is saved', async (_, old, baseUrl) => {
    // Allows no write in the first round, one in the second, and so on until the save succeeds.
    // Each possible stopping point is tried without the test knowing how many writes a save takes.
    for (let writes = 0, isSaved = false; !isSaved; writes++) {
      begin()
      if (old) await saveEntry({ baseUrl: GATEWAY }, old)
      const makeRoom = fillDiskAfter(writes)
      isSaved = await saveEntry({ baseUrl }, 'sk-new').then(
        () => true,
        () => false,
      )
      // Nothing in between is accepted: the new pair after a save that succeeded, otherwise the
      // old pair, or nothing where no key was stored before. It is checked while the disk is still
      // full.
      const wanted = isSaved ? [baseUrl, 'sk-new'] : old ? [GATEWAY, old] : ['', undefined]
      expect(await inForce(), `${writes} writes`).toEqual(wanted)
      makeRoom()
      // As at the next start.
      const later = createSettings(t.env, t.needs)
      await later.finishKeyChanges()
      // Only the key in force may remain. `slice(1)` leaves the key of the pair, and the filter
      // turns `[undefined]` into an empty list for the case without one.
      expect([await inForce(), await keptKeys()], `${writes} writes`).toEqual([
        wanted,
        wanted.slice(1).filter(Boolean),
      ])
      await t.env.end()
    }
  })

  test.each([
    ['a damaged document', (text: string) => text.slice(0, -9)],
    [
      'one of a newer version',
      (text: string) =>
        JSON.stringify({ ...JSON.parse(text), spare: `secret://agent/${ZHIPU}/token#${GATEWAY}` }),
    ],
  ])('which %s may still need', async (_, change) => {
    begin()
    await saveEntry({ baseUrl: GATEWAY }, 'sk-old')
    // Three writes are enough for this save to succeed, yet not for removing the old key, which is
    // still there at the end.
    const makeRoom = fillDiskAfter(3)
    await saveEntry({ baseUrl: 'https://new.example' }, 'sk-new')
    makeRoom()
    await writeFile(t.documentPath, change(await readFile(t.documentPath, 'utf8')))
    // The old key would be removed here if the document could be read and didn't name it. Both
    // changes take that certainty away, so the key has to stay.
    await t.settings.finishKeyChanges()
    expect(await keptKeys()).toEqual(['sk-old', 'sk-new'])
  })

  test('unless that one leaves the list, also where a kill or a full disk comes between', async () => {
    for (let writes = 0, isSaved = false; !isSaved; writes++) {
      begin()
      const mine = { id: 'mine', enabled: true, baseUrl: GATEWAY }
      const save = (providers: object[], more = {}) =>
        t.settings.saveSettingsFromClient({ agent: { providers }, ...more })
      // `other` stays in the list throughout, to show that the removal of one key leaves its
      // neighbour's alone.
      await save([mine, { id: 'other' }], { providerSecrets: { mine: 'sk-mine', other: 'sk-other' } })
      const makeRoom = fillDiskAfter(writes)
      isSaved = await save([{ id: 'other' }]).then(
        () => true,
        () => false,
      )
      makeRoom()
      await createSettings(t.env, t.needs).finishKeyChanges()
      // The loaded list decides what is expected of the keys: the key of `mine` may go only
      // together with its entry, wherever the writes stopped.
      const isListed = (await t.settings.loadGlobalSettings()).agent.providers.some(({ id }) => id === 'mine')
      expect(isListed, `${writes} writes`).toBe(!isSaved)
      expect(await keptKeys(), `${writes} writes`).toEqual([...(isListed ? ['sk-mine'] : []), 'sk-other'])
      await t.env.end()
    }
  })

  test('when an old tab saves what it remembers', async () => {
    begin()
    const { config: remembered } = await saveEntry({}, 'sk-public')
    const { config: present } = await saveEntry({ baseUrl: GATEWAY }, 'sk-internal')
    // Giving a new key with the new address also removed the one for the preset's address.
    expect(await keptKeys()).toEqual(['sk-internal'])
    // Like the page, it sends the whole configuration back, so a change of theme carries the
    // remembered address along. In the first case that would undo the move to the gateway, and the
    // save is refused.
    const withTheme = (config: object) => ({ config: { ...config, ui: { theme: 'dark' } } })
    await expect(t.settings.saveSettingsFromClient(withTheme(remembered))).rejects.toMatchObject({
      code: 'SETTINGS_CHANGED',
    })
    await t.settings.saveSettingsFromClient(withTheme(present))
    expect(await inForce()).toEqual([GATEWAY, 'sk-internal'])

    // Who corrects the address need not enter the key again.
    await saveEntry({ baseUrl: 'https://gateway2.internal' })
    // The key is filed under the new address and no longer under the old one, so a single copy
    // remains.
    expect([await inForce(), await keptKeys()]).toEqual([
      ['https://gateway2.internal', 'sk-internal'],
      ['sk-internal'],
    ])
  })
})

describe('choosing a provider', () => {
  test('the first entry with a token takes the place of one without', async () => {
    const settings = begin()
    // ZHIPU is switched on but has no key; MINIMAX has one, though the document doesn't switch it
    // on.
    const providers = [{ id: ZHIPU, enabled: true }, { id: MINIMAX }]
    await t.writeDocument({ agent: { activeProviderId: ZHIPU, providers } })
    await mkdir(dirname(secretsFile()))
    // This reference ends without an address and is still found for a preset that keeps its own.
    await writeFile(secretsFile(), JSON.stringify({ [`secret://agent/${MINIMAX}/token`]: 'sk' }))
    const { config } = await settings.serializeSettingsForClient()
    expect(config.agent.activeProviderId).toBe(MINIMAX)
    // The choice is written to the document as well, not just answered. ZHIPU loses its place but
    // stays switched on.
    expect(await t.readDocument()).toMatchObject({ agent: { activeProviderId: MINIMAX } })
    expect(config.agent.providers.filter((entry) => entry.isDefault).map(({ id }) => id)).toEqual([MINIMAX])
    expect(entryOf(config, ZHIPU)?.enabled).toBe(true)
  })

  test('the first-run flow makes its provider the active one, with the model it names', async () => {
    const settings = begin()
    await expect(settings.saveOnboardingProviderConfig({ providerType: 'custom' })).rejects.toMatchObject({
      code: 'PROVIDER_UNSUPPORTED',
    })
    const input = { providerType: ' volcengine ', apiKey: 'sk', baseURL: ' https://v.example ' }
    // No `model` is given, so the recommended one is taken, both for the entry and as the default
    // of the runtime. The blanks around the type and the address are trimmed.
    const recommended = await settings.saveOnboardingProviderConfig(input)
    expect(recommended.config.agent).toMatchObject({
      activeProviderId: VOLCENGINE,
      runtime: { defaultModel: 'ark-code-latest' },
    })
    expect(entryOf(recommended.config, VOLCENGINE)).toMatchObject({
      enabled: true,
      baseUrl: 'https://v.example',
      model: 'ark-code-latest',
      secretConfigured: true,
    })
    // The next provider doesn't know that model.
    const other = { id: ZHIPU, enabled: true }
    const next = await settings.saveSettingsFromClient({
      agent: { activeProviderId: ZHIPU, providers: [...recommended.config.agent.providers, other] },
      providerSecrets: { [ZHIPU]: 'sk' },
    })
    expect(next.config.agent).toMatchObject({ activeProviderId: ZHIPU, runtime: { defaultModel: '' } })
    // Null says that no model is wanted, unlike leaving the field out: both places become empty
    // instead of taking the recommendation.
    const unnamed = await settings.saveOnboardingProviderConfig({ ...input, model: null })
    expect(unnamed.config.agent.runtime.defaultModel).toBe('')
    expect(entryOf(unnamed.config, VOLCENGINE)?.model).toBe('')
  })
})

describe('under the desktop shell', () => {
  const desktop = () => {
    const settings = begin({ KAVRO_DESKTOP_USER_DATA_DIR: 'replaced below' })
    const { HOME: home = '' } = t.env.variables
    // HOME is known only after `begin`, so the shell's folder is set here, and the paths of its
    // file and backup are derived from the same two values.
    t.env.variables.KAVRO_DESKTOP_USER_DATA_DIR = join(home, 'shell')
    return { settings, home, ...desktopSettingsPaths(join(home, 'shell'), home) }
  }

  test('the shell keeps what it wrote into the common file, and its copy follows', async () => {
    const { settings, home, primary, backup } = desktop()
    await mkdir(dirname(primary), { recursive: true })
    // Fields that belong to the shell, one of them under a name the server can't know. They have
    // to survive each save made here.
    const shellOnly = { autoUpdate: false, recentWorkspacePaths: ['/a'], future: { kept: true } }
    await writeFile(primary, JSON.stringify({ ...shellOnly, autoRestartService: false }))
    const { config } = await settings.saveSettingsFromClient({
      desktop: { workspaceRootPath: ' ~/work ', openWorkspaceOnLaunch: true },
    })
    // The path is trimmed and `~` expanded, and the false from the shell's file is kept. The
    // folder in use stays the present root; the new one is only stored.
    expect(config.desktop).toEqual({
      autoRestartService: false,
      openWorkspaceOnLaunch: true,
      workspaceRootPath: join(home, 'work'),
      effectiveWorkspaceRootPath: t.env.root,
    })
    const stored = JSON.parse(await readFile(primary, 'utf8'))
    expect(stored).toMatchObject({ ...shellOnly, workspaceRootPath: join(home, 'work') })
    expect(JSON.parse(await readFile(backup, 'utf8'))).toEqual(stored)
    // The server's own document keeps the defaults, so the values chosen live in the shell's file
    // and its backup alone.
    expect((await t.readDocument()).desktop).toMatchObject({
      autoRestartService: true,
      workspaceRootPath: '',
    })

    // Reading falls back to the backup: false comes from there, as the default is true. It doesn't
    // create the file again; that is left to the next save.
    await rm(primary)
    expect(await settings.loadDesktopBootstrapSettings()).toMatchObject({ autoRestartService: false })
    await expect(readFile(primary)).rejects.toThrow('ENOENT')
    // A relative path is resolved against the folder the process runs in.
    const moved = await settings.updateDesktopWorkspaceRootPath('./elsewhere')
    expect(moved.config.desktop.workspaceRootPath).toBe(resolve('elsewhere'))
    // Everything in there would become a workspace.
    const tooMuch = { desktop: { workspaceRootPath: '~' }, diagnostics: { logLevel: 'debug' } }
    await expect(settings.saveSettingsFromClient(tooMuch)).rejects.toMatchObject({ statusCode: 400 })
    // The refused save has left the earlier folder in place. The file, rebuilt after its removal,
    // has the shell's fields again, which only the backup still held.
    expect((await settings.loadDesktopBootstrapSettings()).workspaceRootPath).toBe(resolve('elsewhere'))
    expect(JSON.parse(await readFile(primary, 'utf8'))).toMatchObject(shellOnly)
  })

  test('without the shell there is no data folder to choose', async () => {
    const settings = begin()
    // The path is dropped without an error when it comes with a general save, while the call made
    // for these settings alone answers null.
    const { config } = await settings.saveSettingsFromClient({ desktop: { workspaceRootPath: '/somewhere' } })
    expect(config.desktop.workspaceRootPath).toBe('')
    expect(await settings.saveDesktopBootstrapSettings({ workspaceRootPath: '/somewhere' })).toBeNull()
  })
})
