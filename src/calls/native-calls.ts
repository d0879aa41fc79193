import { getShellBridge, shellPlugin } from '@/platform/native/plugins'
import { uint8ArrayToBase64 } from '@/protocol/encoding'

/** A screen of the system's settings. */
export type CallSettingsTarget = 'autostart' | 'app' | 'overlay'

/** What the phone allows the app to do for calls. */
export interface NativeCallCapabilities {
  /** "missed" if the system does not start the app after a reboot. */
  autostart?: string
  microphone?: boolean
  /** Whether the app may show its call window over the lock screen. */
  lockScreenWindow?: boolean
  /** Whether the system's call stack carries the calls. */
  telecom?: boolean
}

/** The phone shell's plugin for calls, which rings while the page does not run. */
export interface KivCallsPlugin {
  /** `data` is base64. If it is empty, the system's ringtone rings. */
  setRingtone(args: { data: string }): Promise<void>
  openSettings(args: { which: CallSettingsTarget }): Promise<void>
  capabilities(): Promise<NativeCallCapabilities>
  requestMicrophone(): Promise<{ granted: boolean }>
  setSpeaker(args: { on: boolean }): Promise<{ on: boolean }>
}

const callsPlugin = (): KivCallsPlugin | undefined =>
  getShellBridge()?.platform === 'desktop' ? undefined : shellPlugin<KivCallsPlugin>('KivCalls')

export const hasNativeCalls = (): boolean => callsPlugin() !== undefined

/** Hands the shell a sound file to ring with. Without bytes, the system's ringtone rings. */
export async function setNativeRingtone(bytes: Uint8Array | undefined): Promise<void> {
  await callsPlugin()?.setRingtone({ data: bytes ? uint8ArrayToBase64(bytes) : '' })
}

/** Returns whether the screen was opened. */
export const openCallSettings = async (which: CallSettingsTarget): Promise<boolean> =>
  (await ask('[NativeCall] настройка не открылась:', async (plugin) => {
    await plugin.openSettings({ which })
    return true
  })) ?? false

/** Like the functions below, returns null if there is no plugin or it failed. */
export const nativeCallCapabilities = (): Promise<NativeCallCapabilities | null> =>
  ask('[NativeCall] площадка о звонках не ответила:', (plugin) => plugin.capabilities())

/** Asks the user to allow the microphone, and returns whether it is allowed. */
export const requestNativeMicrophone = (): Promise<boolean | null> =>
  ask('[NativeCall] площадка не спросила микрофон:', async (plugin) => {
    const { granted } = await plugin.requestMicrophone()
    return granted
  })

/** Returns whether the loudspeaker is on now. */
export const setCallSpeaker = (on: boolean): Promise<boolean | null> =>
  ask('[Звонок] громкая связь не переключилась:', async (plugin) => {
    const answer = await plugin.setSpeaker({ on })
    return answer.on
  })

/**
 * Helps the user to grant what calls lack. Returns whether it is granted now, or at least a settings
 * screen was opened.
 */
export async function resolveCallGap(which: CallSettingsTarget): Promise<boolean> {
  if (which === 'app' && (await requestNativeMicrophone())) return true
  return openCallSettings(which)
}

async function ask<Answer>(
  errorLabel: string,
  question: (plugin: KivCallsPlugin) => Promise<Answer>,
): Promise<Answer | null> {
  const plugin = callsPlugin()
  if (!plugin) return null
  try {
    return await question(plugin)
  } catch (error) {
    console.warn(errorLabel, error)
    return null
  }
}
