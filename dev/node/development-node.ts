import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { BrowserEngine, type EngineOptions } from './engine/browser-engine'
import { textOf, type Frame } from './frame'
import { LocalNode } from './node'
import { DeviceKey } from './vault/device-key'

/** Defines what a desktop shell gives its page, and passes the calls on to `ShellCalls`. */
export const SHELL_SCRIPT = `{
  const call = (name) => async (request = {}) =>
    (await fetch('/local-node/' + name, { method: 'POST', body: JSON.stringify(request) })).json()
  globalThis.kivNode = { endpoint: call('endpoint') }
  globalThis.kivDevice = Object.fromEntries(
    ['deviceKey', 'deviceWrap', 'openLegacySeal'].map((name) => [name, call(name)]),
  )
}
`

export type ShellCalls = Readonly<Record<string, (request: Frame) => object>>

/** The calls of a shell's page that concern the node. */
export const shellCalls = (node: LocalNode, device: DeviceKey): ShellCalls => ({
  endpoint: () => node.endpoint(),
  deviceKey: () => ({ publicKey: device.publicKey }),
  deviceWrap: ({ epk }) => ({ key: device.wrap(textOf(epk)) }),
  openLegacySeal: ({ envelope }) => ({ sealKey: device.openLegacy(textOf(envelope)) }),
})

export type DevelopmentNode = Awaited<ReturnType<typeof startDevelopmentNode>>

/**
 * Starts a node that keeps its account in a folder. `url` is the address of the engine's page, which
 * has the origin of the app.
 */
export async function startDevelopmentNode(
  folder: string,
  url: string,
  options: Pick<EngineOptions, 'browser' | 'prepare'> = {},
) {
  mkdirSync(folder, { recursive: true })
  const engine = await BrowserEngine.start({ ...options, url, folder: join(folder, 'browser') })
  const { origin } = new URL(url)
  const node = new LocalNode({ engine, file: join(folder, 'vault.json'), origin })
  await node.start()
  return { node, engine, calls: shellCalls(node, loadDevice(join(folder, 'device.json'))) }
}

function loadDevice(file: string): DeviceKey {
  try {
    return new DeviceKey(
      JSON.parse(readFileSync(file, 'utf8')) as ReturnType<DeviceKey['export']>, // Written below.
    )
  } catch {
    const device = new DeviceKey()
    writeFileSync(file, JSON.stringify(device.export()), { mode: 0o600 })
    return device
  }
}
