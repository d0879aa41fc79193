export type ClientPlatform = 'android' | 'ios' | 'macos' | 'windows' | 'linux'

const PLATFORMS: readonly [word: string, platform: ClientPlatform][] = [
  ['android', 'android'],
  ['iphone', 'ios'],
  ['ipad', 'ios'],
  ['ipod', 'ios'],
  ['macintosh', 'macos'],
  ['windows', 'windows'],
  ['linux', 'linux'],
  ['x11', 'linux'],
]

type Device = Pick<Navigator, 'userAgent' | 'maxTouchPoints'>

/** Detects the operating system from the user agent. */
export function clientPlatform(
  device: Device | undefined = globalThis.navigator,
): ClientPlatform | undefined {
  const agent = device?.userAgent.toLowerCase() ?? ''
  const platform = PLATFORMS.find(([word]) => agent.includes(word))?.[1]
  // Newer iPads report themselves as Macs, but Macs have no touch screen.
  return platform === 'macos' && device!.maxTouchPoints > 1 ? 'ios' : platform
}
