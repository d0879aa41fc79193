/*
 * Checks that overlapping calls to hide and show the bars end with what the last one wanted.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { setSystemBarsHidden } from './system-bars'

it('shows the bars again if the viewer closes while the shell is still hiding them', async () => {
  const bars = { hidden: false }
  const systemBars = async ({ hidden }: typeof bars) => {
    await Promise.resolve()
    bars.hidden = hidden
  }
  vi.stubGlobal('kivShell', { platform: 'android', plugin: () => ({ systemBars }) })
  onTestFinished(() => void vi.unstubAllGlobals())
  // Not awaited, so the next call comes while this one is pending. Without the queue, that call
  // would find nothing to change and the bars would stay hidden.
  void setSystemBarsHidden(true)
  await setSystemBarsHidden(false)
  expect(bars.hidden).toBe(false)
})
