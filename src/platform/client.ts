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

/** What the browser says it runs on. */
export function clientPlatform(
  device: Device | undefined = globalThis.navigator,
): ClientPlatform | undefined {
  const agent = device?.userAgent.toLowerCase() ?? ''
  const platform = PLATFORMS.find(([word]) => agent.includes(word))?.[1]
  // Newer tablets call themselves desktops, which have no touch screen.
  return platform === 'macos' && device!.maxTouchPoints > 1 ? 'ios' : platform
}
