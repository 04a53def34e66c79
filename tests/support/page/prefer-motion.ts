import { onTestFinished } from 'vitest'
import { cdp } from 'vitest/browser'

type Motion = 'reduce' | 'no-preference'

/**
 * Sets the system's preference for motion until the test ends. All other tests run with reduced motion
 * (`vitest.config.ts`).
 */
export const preferMotion = async (value: Motion): Promise<void> => {
  onTestFinished(() => emulateMotion('reduce'))
  await emulateMotion(value)
}

const emulateMotion = async (value: Motion): Promise<void> => {
  await cdp().send('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-reduced-motion', value }] })
}
