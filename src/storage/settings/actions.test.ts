/*
 * Drives the settings actions with the database module and fake ports, so each test sees both what
 * was stored and which side effects ran. The fakes append to one shared log, `seen`, and the
 * assertions compare its order as well as its content. Before each test the users are cleared and
 * the log, the user, the theme files and the node's answer are reset, because the fakes read these
 * variables at call time and tests reassign them.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { db, DEFAULT_AUTO_DOWNLOAD } from '../database'
import { type NodeAnswer, storagePorts } from '../ports'
import {
  applyIncomingSettings,
  applySettings,
  applyStoredSettings,
  changeSettings,
  recordAppliedSettings,
  retryPending,
  waitingFor,
} from './actions'
import { SETTINGS_REGISTRY } from './registry'
import type { Settings } from './registry'

/** The side effects that settings changes have triggered, in order. */
let seen: unknown[][]
let user: { id: string; settings: Settings }
let themeFiles: Set<unknown>
let nodeAnswer: NodeAnswer

beforeEach(async () => {
  await db.localUsers.clear()
  user = await db.createDefaultLocalUser()
  seen = []
  themeFiles = new Set()
  nodeAnswer = { ok: true }
  // `push` returns the new length, which is at least 1, so a logged effect reports true and counts
  // as applied.
  const see =
    (name: string) =>
    (value: unknown): boolean =>
      !!seen.push([name, value])
  storagePorts.fill({
    account: {
      localUser: () => user,
      // Replaces the user object instead of changing it, so a later identity check on
      // `user.settings` can tell whether anything was adopted.
      adoptSettings: (settings) => void (user = { ...user, settings }),
    },
    settingsSync: {
      publishSettingsChange: see('published'),
      // Rejects after logging: a failed vault save must not make the settings change itself fail.
      saveVaultLater: async () => {
        seen.push(['vault'])
        throw new Error('No vault')
      },
    },
    effects: {
      locale: see('locale'),
      // Returns false while the file is missing, which leaves the setting pending, and logs only
      // once the theme can really be applied.
      theme: (value) => themeFiles.has(value) && see('theme')(value),
      animations: (_, all) => see('animations')(all['messageAnimations']),
      ringtones: () => {
        throw new Error('No sound')
      },
      playerDuringCall: see('player'),
    },
    node: () => ({
      async tellAutoDownload(settings) {
        seen.push(['node', settings])
        return nodeAnswer
      },
    }),
  })
})

it('stores, applies and publishes a local change', async () => {
  await changeSettings({ language: 'ru', sidebarWidth: 300, theme: undefined })
  expect(seen).toEqual([
    ['locale', 'ru'],
    ['published', { language: 'ru', theme: undefined }],
    ['vault'],
  ])
  // `toEqual` treats an undefined property like a missing one, so the key is checked separately.
  // Other devices learn of the removal only if the key is present.
  expect(Object.keys(seen[1]![1] as Settings)).toContain('theme')
  const stored = (await db.localUsers.get(user.id))!
  expect(stored.settings).toEqual(user.settings)
  expect(stored.settings).toMatchObject({ language: 'ru', sidebarWidth: 300 })
  // `sidebarWidth` is stored but gets no stamp, because only account settings are stamped.
  expect(Object.keys(stored.settingsStamps!).toSorted()).toEqual(['language', 'theme'])
})

it('does not publish device settings or reapply settings that are already in effect', async () => {
  await changeSettings({ sidebarWidth: 300 })
  await recordAppliedSettings({ language: 'ru' })
  // The first change yields only a vault save, since `sidebarWidth` has neither an effect nor
  // account scope. The second is published, but no locale effect runs.
  expect(seen).toEqual([['vault'], ['published', { language: 'ru' }], ['vault']])
})

it('does nothing for an empty change or without an account', async () => {
  await changeSettings({})
  await applyStoredSettings(null)
  storagePorts.fill({ account: null })
  await changeSettings({ language: 'ru' })
  await applyIncomingSettings({ language: 'ru' })
  expect(seen).toEqual([])
  expect((await db.localUsers.get(user.id))!.settings['language']).toBe('en')
})

describe('applying settings', () => {
  it('runs a shared effect once, and continues after an effect throws', async () => {
    // `ringtone` comes first because its effect throws, so the later entries show that the loop
    // went on. The two animation settings share one applier and log once. `constructor` finds no
    // registry entry, and the unknown value "loud" falls back to "pause".
    const all = { ringtone: {}, messageAnimations: 'off', pauseAnimationsOnBlur: true }
    await applySettings({ ...all, constructor: 1, playerDuringCall: 'loud' }, all)
    expect(seen).toEqual([
      ['animations', 'off'],
      ['player', 'pause'],
    ])
  })

  it('keeps a theme pending until its file is available', async () => {
    await changeSettings({ themeKey: 'file:abc' })
    expect(waitingFor('themeKey')).toBe('theme-file')
    // A retry that fails again must leave the setting in the pending map.
    await retryPending('theme-file', user.settings)
    expect(waitingFor('themeKey')).toBe('theme-file')
    themeFiles.add('file:abc')
    await retryPending('theme-file', user.settings)
    expect(waitingFor('themeKey')).toBeUndefined()
    expect(seen.at(-1)).toEqual(['theme', 'file:abc'])
  })

  it.each([
    ['small', '14px'],
    ['medium', '16px'],
    ['large', '19px'],
    ['huge', '16px'],
  ])('sets the font size %s to %s', async (fontSize, size) => {
    const style = { fontSize: '' }
    vi.stubGlobal('document', { documentElement: { style } })
    await applySettings({ fontSize }, {})
    vi.unstubAllGlobals()
    expect(style.fontSize).toBe(size)
  })

  it('passes auto-download settings to the node, and warns only on unexpected errors', async () => {
    const warn = vi.spyOn(console, 'warn')
    // The spy's count accumulates over the rounds, so the one code that warns has to come last.
    for (const [code, warnings] of Object.entries({ sealed: 0, unsupported: 0, broken: 1 })) {
      nodeAnswer = { ok: false, code, message: 'No' }
      // Both keys share an applier, so the node is told once per round. The applier reads the full
      // settings, not the changed values, and these contain neither key. The defaults are
      // therefore sent, with 7 days instead of 3.
      await applySettings({ mediaAutoDownload: 1, autoDownloadMaxAgeDays: 3 }, { theme: 'dark' })
      expect(warn).toHaveBeenCalledTimes(warnings)
    }
    expect(seen).toHaveLength(3)
    expect(seen[0]).toEqual(['node', { ...DEFAULT_AUTO_DOWNLOAD, maxAgeDays: 7 }])
  })
})

it('applies settings from other devices without publishing them again', async () => {
  await changeSettings({ theme: 'light' })
  const { theme = 0 } = (await db.localUsers.get(user.id))!.settingsStamps!
  seen = []
  // Each key takes another path: `theme` loses with an older stamp, `language` wins with its
  // stamp, `enterToSend` is removed and `composerFormat` set without stamps, and `fontSize` is
  // ignored as a device setting.
  await applyIncomingSettings(
    { theme: 'blue', language: 'ru', enterToSend: undefined, composerFormat: 'md', fontSize: 'x' },
    { theme: theme - 1, language: 50 },
  )
  expect(seen).toEqual([['locale', 'ru']])
  const { settings, settingsStamps } = (await db.localUsers.get(user.id))!
  expect(user.settings).toEqual(settings)
  expect(settings).toMatchObject({ theme: 'light', composerFormat: 'md', fontSize: 'medium' })
  expect(settings).not.toHaveProperty('enterToSend')
  const newStamp: unknown = expect.any(Number)
  expect(settingsStamps).toMatchObject({ theme, language: 50, enterToSend: newStamp })

  const adopted = user.settings
  await applyIncomingSettings({ language: 'ru' }, { language: 60 })
  // An equal value changes nothing, so the function returns before adopting and the settings
  // object stays the same one.
  expect(user.settings).toBe(adopted)
})

it('does not let an old snapshot bring back a setting that was removed at an unknown time', async () => {
  await applyIncomingSettings({ theme: 'light' }, { theme: 50 })
  // Without a stamp of its own, the removal is stamped from the current time, far above 60, so the
  // snapshot that follows loses.
  await applyIncomingSettings({ theme: undefined })
  await applyIncomingSettings({ theme: 'light' }, { theme: 60 })
  expect(user.settings).not.toHaveProperty('theme')
})

it('registers every setting with its scope and effect', () => {
  expect(Object.keys(SETTINGS_REGISTRY)).toHaveLength(50)
  expect(SETTINGS_REGISTRY.themeKey).toMatchObject({ scope: 'account', needs: 'theme-file' })
  expect(SETTINGS_REGISTRY.sidebarWidth).toEqual({ scope: 'device' })
})
