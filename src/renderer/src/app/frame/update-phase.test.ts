/*
 * Checks the order of precedence in resolveUpdatePhase. Most cases set several flags at once, and
 * the expected phase is the one that has to win over the others.
 */
import { expect, test } from 'vitest'
import type { UpdateStatus } from '#shared/types/update-status.ts'
import { NO_UPDATE } from '#tests/support/no-update.ts'
import { resolveUpdatePhase } from './update-phase.ts'

test('the phase of an update is the most important thing to tell the user', () => {
  const cases: [Partial<UpdateStatus>, ReturnType<typeof resolveUpdatePhase>][] = [
    [{}, 'latest'],
    [{ readOnlyVolume: true, downloaded: true }, 'readOnly'],
    [{ downloaded: true, downloading: true, error: 'x' }, 'ready'],
    [{ downloading: true, available: true, error: 'x' }, 'downloading'],
    [{ error: 'x', available: true }, 'error'],
    [{ available: true, reinstallRequired: true, authRequired: true }, 'reinstall'],
    [{ available: true, authRequired: true, checking: true }, 'availableAuth'],
    [{ available: true, checking: true }, 'available'],
    [{ checking: true, reinstallRequired: true, authRequired: true }, 'checking'],
  ]
  for (const [change, phase] of cases)
    expect(resolveUpdatePhase({ ...NO_UPDATE, ...change }, false), JSON.stringify(change)).toBe(phase)
  // Before the main process has answered there is no status, and that reads as up to date.
  expect(resolveUpdatePhase(undefined, false)).toBe('latest')
  // A check started by hand hides even an update that is ready to install.
  expect(resolveUpdatePhase({ ...NO_UPDATE, downloaded: true }, true)).toBe('checking')
})
