import type {
  CallSettingsTarget,
  KivCallsPlugin,
  NativeCallCapabilities,
} from '@/calls/native-calls'
import type { Shell } from './types'

/** Creates a stand-in for the phone shell's plugin for calls. */
export function createCallsPlugin() {
  const faults = {
    /** The user refuses the microphone. */
    refusesMicrophone: false,
    /** The phone does not let the app into its settings. */
    hidesSettings: false,
    hasNoSpeaker: false,
  }
  const capabilities: NativeCallCapabilities = {
    autostart: 'granted',
    microphone: true,
    lockScreenWindow: true,
    telecom: true,
  }
  const record = {
    /** The sound file that the phone rings with. Empty for the system's ringtone. */
    ringtone: undefined as Buffer | undefined,
    openedSettings: [] as CallSettingsTarget[],
  }

  const plugin: KivCallsPlugin = {
    async setRingtone({ data }) {
      record.ringtone = Buffer.from(data, 'base64')
    },
    async openSettings({ which }) {
      if (faults.hidesSettings) throw new Error('There is no such settings screen')
      record.openedSettings.push(which)
    },
    capabilities: async () => capabilities,
    async requestMicrophone() {
      capabilities.microphone = !faults.refusesMicrophone
      return { granted: capabilities.microphone }
    },
    setSpeaker: async ({ on }) => ({ on: on && !faults.hasNoSpeaker }),
  }
  return { plugin, capabilities, faults, record }
}

/** Gives a shell the plugin, for `installShell`. */
export const withCalls = (shell: Shell, { plugin }: { plugin: KivCallsPlugin }): Shell => ({
  ...shell,
  plugins: { ...shell.plugins, KivCalls: plugin },
})
