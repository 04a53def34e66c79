import { callMain, readFromMain } from '../bridge.ts'

const MAX_REPORTS = 20

/**
 * Hands uncaught errors of this window to the main process, which alone sends crash reports, if there is anybody to
 * send them to.
 */
export const initRendererCrashReporter = (): void => {
  if (!readFromMain(main => main.crash?.takesReports())) return
  const reported = new Set<string>()
  const report = (thrown: unknown) => {
    const { name, message, stack = message } = thrown instanceof Error ? thrown : new Error(String(thrown))
    // The same mistake can come back with every frame.
    if (reported.has(stack) || reported.size >= MAX_REPORTS) return
    reported.add(stack)
    void callMain(main => main.crash?.report({ name, message, stack }))
  }
  window.addEventListener('error', ({ error, message }) => report(error ?? message))
  window.addEventListener('unhandledrejection', ({ reason }) => report(reason))
}
