import type { CallSettingsTarget, NativeCallCapabilities } from '@/calls/native-calls'

/** Something that calls need and the phone does not grant. */
export interface CallReadinessItem {
  /** A message key. With ".title" and ".why", it also names the explanation. */
  text: string
  /** The settings screen that can grant it, if any. */
  settings?: CallSettingsTarget
}

/** Lists what is missing, the most important first. */
export function callReadinessItems(capabilities: NativeCallCapabilities): CallReadinessItem[] {
  const { autostart, microphone, lockScreenWindow, telecom } = capabilities
  const missing: CallReadinessItem[] = []
  if (autostart === 'missed')
    missing.push({ text: 'call.platform.no_autostart', settings: 'autostart' })
  if (!microphone) missing.push({ text: 'call.platform.no_microphone', settings: 'app' })
  if (!lockScreenWindow)
    missing.push({ text: 'call.platform.no_lock_screen_window', settings: 'overlay' })
  if (!telecom) missing.push({ text: 'call.platform.no_telecom' })
  return missing
}
