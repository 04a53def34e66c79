import axe, { type AxeResults } from 'axe-core'
import type { Page } from 'playwright'

/**
 * Returns a line for each element with a serious or critical accessibility problem. Leaves out the mail in its frame,
 * whose markup comes from the sender.
 */
export const findAccessibilityFaults = async (page: Page): Promise<readonly string[]> => {
  // Without reduced motion, colours could be measured while they fade. The preference takes effect with the next frame.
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
