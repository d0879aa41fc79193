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

/** What the browser says it runs on. */
export function clientPlatform({
  userAgent,
  maxTouchPoints = 0,
}: Pick<Navigator, 'userAgent'> & Partial<Pick<Navigator, 'maxTouchPoints'>> = navigator):
  | ClientPlatform
  | undefined {
  const agent = userAgent.toLowerCase()
  const platform = PLATFORMS.find(([word]) => agent.includes(word))?.[1]
  // Newer tablets call themselves desktops, which have no touch screen.
  return platform === 'macos' && maxTouchPoints > 1 ? 'ios' : platform
}
