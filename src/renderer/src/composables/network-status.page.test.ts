/*
 * The mock is set before the first call of `useNetworkStatus`, because that call reads
 * `navigator.onLine` and creates the state that later calls share. Afterwards an online or offline
 * event makes it read the value again.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { useNetworkStatus } from './network-status.ts'

test('without the main process a window uses the browser’s network state, and all its screens share it', () => {
  const isOnline = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  onTestFinished(() => isOnline.mockRestore())
  const { state, isConnected } = useNetworkStatus()
  expect([state.value, isConnected.value]).toEqual(['offline', false])
  isOnline.mockReturnValue(true)
  window.dispatchEvent(new Event('online'))
  expect([state.value, useNetworkStatus().isConnected.value]).toEqual(['online', true])
})
