import { clientPlatform } from '@/platform/client-platform'
import { nativePlatform } from '@/platform/native/native-platform'
import { shellGlobal, shellPlugin } from '@/platform/native/plugins'

/** The device's own key, which opens the node's vault without a password. */
export interface DeviceKeyAccess {
  publicKey(): Promise<string | undefined>
  /** Returns the vault's key, encrypted to the node's ephemeral key `epk`. */
  wrapping(epk: string): Promise<string | undefined>
  /** Opens a seal that older versions made. */
  legacySeal?(envelope: unknown): Promise<string | undefined>
}

/** `kivDevice` of the desktop shell and the plugin "KivDevice" of the phone. */
interface DeviceKeyBridge {
  deviceKey(): Promise<{ publicKey?: string }>
  deviceWrap(request: { epk: string }): Promise<{ key?: string }>
  openLegacySeal?(request: { envelope: unknown }): Promise<{ sealKey?: string }>
}

/** The plugin "KivNode" of the phone, whose background service also talks to the node. */
interface NodeServicePlugin {
  serviceKey(): Promise<{ key?: string; id?: string }>
  serviceVouched(): Promise<void>
}

export function deviceKeyAccess(): DeviceKeyAccess | undefined {
  const desktop = shellGlobal<DeviceKeyBridge>('kivDevice', 'deviceKey')
  const bridge = desktop ?? (isPhone() ? shellPlugin<DeviceKeyBridge>('KivDevice') : undefined)
  if (!bridge) return undefined
  return {
    publicKey: async () => (await bridge.deviceKey()).publicKey,
    wrapping: async (epk) => (await bridge.deviceWrap({ epk })).key,
    ...(desktop?.openLegacySeal && {
      legacySeal: async (envelope: unknown) =>
        (await desktop.openLegacySeal?.({ envelope }))?.sealKey,
    }),
  }
}

export interface ServiceCard {
  key: string
  name: string
  id: string
}

/** Returns the phone's background service, so that the page can introduce it to the node. */
export async function vouchForService(): Promise<ServiceCard | undefined> {
  try {
    const service = await servicePlugin()?.serviceKey()
    return service?.key ? { key: service.key, name: 'KIV в фоне', id: service.id ?? '' } : undefined
  } catch (error) {
    console.warn('[serviceVouch] ключа службы нет:', error)
    return undefined
  }
}

export async function serviceIsIn(): Promise<void> {
  try {
    await servicePlugin()?.serviceVouched()
  } catch (error) {
    console.warn('[serviceVouch] службе не сказали о впуске:', error)
  }
}

/** The name under which the node lists this page. */
export const facadeClientName = (): string => `KIV (${isPhone() ? clientPlatform() : 'браузер'})`

const servicePlugin = () => (isPhone() ? shellPlugin<NodeServicePlugin>('KivNode') : undefined)
const isPhone = (): boolean => nativePlatform.isIOS || nativePlatform.isAndroid
