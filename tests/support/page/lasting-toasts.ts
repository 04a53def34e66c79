// Runs before each file of page tests. Keeps toasts open, because on a busy machine they can close before the test
// reaches them. Only faked timers and the next test remove them.

import { beforeEach } from 'vitest'
import { dismissAllToasts, dismissToast } from '#renderer/core/toasts.ts'

const startTimer = globalThis.setTimeout

globalThis.setTimeout = ((run: TimerHandler, ...rest: unknown[]) =>
  run === dismissToast ? 0 : startTimer(run, ...(rest as [number]))) as typeof setTimeout

beforeEach(dismissAllToasts)
