import axe from 'axe-core'
import type { Page } from 'playwright'

/** Runs axe-core on the page and returns its critical and serious findings. */
export async function accessibilityFaults(page: Page): Promise<string[]> {
  // Contrast cannot be judged while something fades.
  await page.waitForFunction(() => document.getAnimations().every((a) => a.playState !== 'running'))
  await page.evaluate(axe.source)
  const { violations } = await page.evaluate<axe.AxeResults>('axe.run()')
  return violations
    .filter(({ impact }) => impact === 'critical' || impact === 'serious')
    .map(({ id, nodes }) => `${id}: ${nodes[0]?.html}`)
}
