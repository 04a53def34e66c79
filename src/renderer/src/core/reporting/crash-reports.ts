import { bridge } from '../bridge.ts'

const MAX_REPORTS = 20

/** Hands what escapes this window to the main process, the only sender of crash reports. It may have nobody to send to. */
export const initRendererCrashReporter = (): void => {
  const { crash } = bridge()
  if (!crash?.takesReports()) return
  const reported = new Set<string>()
  const report = (thrown: unknown) => {
    const { name, message, stack = message } = thrown instanceof Error ? thrown : new Error(String(thrown))
    // The same mistake can come back with every frame.
    if (reported.has(stack) || reported.size >= MAX_REPORTS) return
    reported.add(stack)
    crash.report({ name, message, stack }).catch(() => {})
  }
  window.addEventListener('error', ({ error, message }) => report(error ?? message))
  window.addEventListener('unhandledrejection', ({ reason }) => report(reason))
}
