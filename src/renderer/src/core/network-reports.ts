import { bridge } from './bridge.ts'

/** Tells the main process whether this window has a network: changes of mail wait while there is none. */
export const reportNetwork = (): void => {
  const report = () => bridge().mail?.sendOpsNavigatorStatus?.(navigator.onLine)
  report()
  window.addEventListener('online', report)
  window.addEventListener('offline', report)
}
