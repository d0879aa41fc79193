import { DEFAULT_AUTO_DOWNLOAD, DEFAULT_AUTO_DOWNLOAD_MAX_AGE_DAYS } from './defaults'
import { type SettingEffects, storagePorts } from '../ports'
import { SETTING_SCOPES, type SettingKey, type Settings, type SettingScope } from './stamps'

/** Makes a new value take effect. False: it cannot yet. */
export type SettingApplier = (value: unknown, all: Settings) => Promise<boolean>

interface SettingEffect {
  apply: SettingApplier
  /** What a value that was refused waits for. */
  needs?: string
}

export interface SettingEntry extends Partial<SettingEffect> {
  scope: SettingScope
}

const through =
  (effect: keyof SettingEffects): SettingApplier =>
  async (value, all) =>
    (await storagePorts().effects[effect]?.(value, all)) ?? true

/** An empty value changes nothing and has nothing to wait for. */
const namedThrough = (effect: keyof SettingEffects): SettingApplier => {
  const apply = through(effect)
  return async (value, all) => typeof value !== 'string' || !value || apply(value, all)
}

const ROOT_FONT_SIZES = new Map<unknown, string>([
  ['small', '14px'],
  ['large', '19px'],
])

const applyFontSize: SettingApplier = async (value) => {
  const root = globalThis.document?.documentElement
  if (root) root.style.fontSize = ROOT_FONT_SIZES.get(value) ?? '16px'
  return true
}

const applyPlayerDuringCall: SettingApplier = (value, all) =>
  through('playerDuringCall')(value === 'duck' ? 'duck' : 'pause', all)

const applyAutoDownload: SettingApplier = async (value, all) => {
  await through('mediaPreloader')(value, all)
  const answer = await storagePorts()
    .node()
    ?.tellAutoDownload({
      ...(all['mediaAutoDownload'] ?? DEFAULT_AUTO_DOWNLOAD),
      maxAgeDays: all['autoDownloadMaxAgeDays'] ?? DEFAULT_AUTO_DOWNLOAD_MAX_AGE_DAYS,
    })
  if (!answer || answer.ok || answer.code === 'unsupported') return true
  const refusal = `[Настройки] узел не принял автозагрузку (${answer.code}): ${answer.message}`
  // A locked node gets the setting when it is opened.
  if (answer.code === 'sealed') console.info(refusal)
  else console.warn(refusal)
  return true
}

const animations: SettingEffect = { apply: through('animations') }
const ringtones: SettingEffect = { apply: through('ringtones') }
const autoDownload: SettingEffect = { apply: applyAutoDownload }

const EFFECTS: Partial<Record<SettingKey, SettingEffect>> = {
  language: { apply: namedThrough('locale') },
  themeKey: { apply: namedThrough('theme'), needs: 'theme-file' },
  fontSize: { apply: applyFontSize },
  messageAnimations: animations,
  pauseAnimationsOnBlur: animations,
  ringtone: ringtones,
  ringback: ringtones,
  playerDuringCall: { apply: applyPlayerDuringCall },
  mediaAutoDownload: autoDownload,
  autoDownloadMaxAgeDays: autoDownload,
}

/** Every known setting: whether it travels, and what makes a new value take effect. */
export const SETTINGS_REGISTRY = Object.fromEntries(
  Object.entries(SETTING_SCOPES).map(([key, scope]) => [
    key,
    { scope, ...EFFECTS[key as SettingKey] },
  ]),
) as Readonly<Record<SettingKey, SettingEntry>>
