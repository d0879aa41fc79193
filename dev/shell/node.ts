import { generateKeyPairSync } from 'node:crypto'
import type { ShellCalls } from '../node/development-node'
import { clientIdOf } from '../node/vault/access-list'
import type { Shell } from './types'

/**
 * Puts a local node into a phone's shell, for `installShell`, with the background service that talks
 * to the node while the app is closed.
 */
export function withNode(shell: Shell, node: ShellCalls) {
  const { publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  const key = publicKey.export({ type: 'spki', format: 'der' }).toString('base64')
  const service = {
    id: clientIdOf(key),
    /** Whether the page has told the service that the node knows it. */
    isAdmitted: false,
    /** Whether the node also writes to the phone's system log. */
    isMirrored: false,
  }
  const KivNode = {
    endpoint: async () => node.endpoint?.({}),
    serviceKey: async () => ({ key, id: service.id }),
    async serviceVouched() {
      service.isAdmitted = true
    },
    logMirror: async () => ({ on: service.isMirrored }),
    setLogMirror: async ({ on }: { on: boolean }) => ({ on: (service.isMirrored = on) }),
  }
  const KivDevice = {
    ...shell.plugins.KivDevice,
    deviceKey: async () => node.deviceKey?.({}),
    deviceWrap: async (request: { epk: string }) => node.deviceWrap?.(request),
  }
  return { shell: { ...shell, plugins: { ...shell.plugins, KivNode, KivDevice } }, service }
}
