import { onTestFinished } from 'vitest'
import { cdp } from 'vitest/browser'

/** What the system says of motion, until the test ends. */
export const preferMotion = async (value: 'reduce' | 'no-preference'): Promise<void> => {
  onTestFinished(async () => {
    await cdp().send('Emulation.setEmulatedMedia', { features: [] })
  })
  await cdp().send('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-reduced-motion', value }] })
}
