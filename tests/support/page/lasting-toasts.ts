// Runs before each file of page tests. On a busy machine the way to a toast can take longer than it stays. Only faked timers
// and the next test take it away.

import { beforeEach } from 'vitest'
import { dismissAllToasts, dismissToast } from '#renderer/core/toasts.ts'

const startTimer = globalThis.setTimeout

globalThis.setTimeout = ((run: TimerHandler, ...rest: unknown[]) =>
  run === dismissToast ? 0 : startTimer(run, ...(rest as [number]))) as typeof setTimeout

beforeEach(dismissAllToasts)
