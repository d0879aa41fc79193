import { DEFAULT_AUTO_DOWNLOAD, DEFAULT_AUTO_DOWNLOAD_MAX_AGE_DAYS } from './defaults'
import { type SettingEffects, storagePorts } from '../ports'
import { SETTING_SCOPES, type SettingKey, type Settings, type SettingScope } from './stamps'

/** Applies a setting's new value. Resolves to false if it cannot be applied yet. */
export type SettingApplier = (value: unknown, all: Settings) => Promise<boolean>

interface SettingEffect {
  apply: SettingApplier
  /** Names the prerequisite, such as "theme-file", to wait for if `apply` resolves to false. */
  needs?: string
}

export interface SettingEntry extends Partial<SettingEffect> {
  scope: SettingScope
}

const effectApplier =
  (effect: keyof SettingEffects): SettingApplier =>
  async (value, all) =>
    (await storagePorts.get().effects?.[effect]?.(value, all)) ?? true

/** Like `effectApplier`, but treats an empty or non-string value as already applied. */
const nonEmptyEffectApplier = (effect: keyof SettingEffects): SettingApplier => {
  const apply = effectApplier(effect)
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
  effectApplier('playerDuringCall')(value === 'duck' ? 'duck' : 'pause', all)

const applyAutoDownload: SettingApplier = async (value, all) => {
  await effectApplier('mediaPreloader')(value, all)
  const answer = await storagePorts
    .get()
    .node?.()
    ?.tellAutoDownload({
      ...(all['mediaAutoDownload'] ?? DEFAULT_AUTO_DOWNLOAD),
      maxAgeDays: all['autoDownloadMaxAgeDays'] ?? DEFAULT_AUTO_DOWNLOAD_MAX_AGE_DAYS,
    })
  if (!answer || answer.ok || answer.code === 'unsupported') return true
  const refusal = `[Настройки] узел не принял автозагрузку (${answer.code}): ${answer.message}`
  // A locked node receives the setting once it is unlocked, so this is not worth a warning.
  if (answer.code === 'sealed') console.info(refusal)
  else console.warn(refusal)
  return true
}

const animations: SettingEffect = { apply: effectApplier('animations') }
const ringtones: SettingEffect = { apply: effectApplier('ringtones') }
const autoDownload: SettingEffect = { apply: applyAutoDownload }

const EFFECTS: Partial<Record<SettingKey, SettingEffect>> = {
  language: { apply: nonEmptyEffectApplier('locale') },
  themeKey: { apply: nonEmptyEffectApplier('theme'), needs: 'theme-file' },
  fontSize: { apply: applyFontSize },
  messageAnimations: animations,
  pauseAnimationsOnBlur: animations,
  ringtone: ringtones,
  ringback: ringtones,
  playerDuringCall: { apply: applyPlayerDuringCall },
  mediaAutoDownload: autoDownload,
  autoDownloadMaxAgeDays: autoDownload,
}

/**
 * Every known setting, with its scope (account or device) and the effect that applies a new value.
 */
export const SETTINGS_REGISTRY = Object.fromEntries(
  Object.entries(SETTING_SCOPES).map(([key, scope]) => [
    key,
    { scope, ...EFFECTS[key as SettingKey] },
  ]),
) as Readonly<Record<SettingKey, SettingEntry>>
