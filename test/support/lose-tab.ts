import { onTestFinished } from 'vitest'

/** Announces another tab, whose lock nobody holds: it has gone already. */
export function loseTab(): void {
  const tab = new BroadcastChannel('kiv.tabs')
  onTestFinished(() => tab.close())
  tab.postMessage('kiv.tab.gone')
}
