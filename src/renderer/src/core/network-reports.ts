import { useEventListener } from '@vueuse/core'
import { callMain } from './bridge.ts'

/** Tells the main process whether this window has a network: changes of mail wait while there is none. */
export const reportNetworkStatus = (): void => {
  const report = () => void callMain(main => main.mail?.sendOpsNavigatorStatus(navigator.onLine))
  report()
  useEventListener(['online', 'offline'], report)
}
