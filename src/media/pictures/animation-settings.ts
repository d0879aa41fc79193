import { shallowReactive, shallowReadonly } from 'vue'
import { settingOrDefault } from '@/storage/settings/registry'

export const ANIMATION_MODES = ['off', 'once', 'always'] as const

export interface AnimationSettings {
  mode: (typeof ANIMATION_MODES)[number]
  /** Whether animations pause while the window is in the background. */
  pauseOnBlur: boolean
}

export const ANIMATION_DEFAULTS: Readonly<AnimationSettings> = { mode: 'always', pauseOnBlur: true }

const settings = shallowReactive({ ...ANIMATION_DEFAULTS })

/** Whether animated pictures and stickers may move. Reactive. */
export const animationSettings = shallowReadonly(settings)

export function syncAnimationSettings(account: Readonly<Record<string, unknown>>): void {
  settings.mode =
    ANIMATION_MODES.find((mode) => mode === account['messageAnimations']) ?? ANIMATION_DEFAULTS.mode
  settings.pauseOnBlur = settingOrDefault(account, 'pauseAnimationsOnBlur')
}
