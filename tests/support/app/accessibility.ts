import axe, { type AxeResults } from 'axe-core'
import type { Page } from 'playwright'

/** One line for each element with a serious or critical fault. A mail's own markup, in its frame, is its sender's. */
export const findAccessibilityFaults = async (page: Page): Promise<readonly string[]> => {
  // Colours are not final while they fade. What moves by itself has heard of the preference at the next frame.
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await page.evaluate('new Promise(requestAnimationFrame)')
  await page.evaluate(`document.getAnimations()
    .filter(({ effect }) => effect.getComputedTiming().endTime < Infinity)
    .forEach(animation => animation.finish())`)
  await page.evaluate(axe.source)
  const { violations } = await page.evaluate<AxeResults>('axe.run({ iframes: false })')
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) => nodes.map(node => `${id} at ${node.target}: ${node.failureSummary}`))
}
