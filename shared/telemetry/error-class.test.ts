/*
 * Runs a table of failures through classifyTelemetryError and compares the class that comes back.
 * The rows cover each source of evidence and the cases where two sources disagree.
 */
import { expect, test } from 'vitest'
import { classifyTelemetryError } from './error-class.ts'

test('classifies a failure by its status, then its code, then its message', () => {
  // With httpStatus 404 and status 401 the first wins, giving 'client'; a null httpStatus lets
  // status 403 count. Status 200 is not a failure, so there the code decides.
  const cases: readonly (readonly [unknown, string])[] = [
    [{ httpStatus: 503 }, 'server_5xx'],
    [{ httpStatus: 404, status: 401 }, 'client'],
    [{ httpStatus: null, status: 403 }, 'auth'],
    [{ status: 409 }, 'conflict'],
    [Object.assign(new Error('offline'), { status: 429 }), 'rate_limited'],
    [{ status: 200, code: 'OFFLINE' }, 'offline'],
    [{ code: 'Unauthorized' }, 'auth'],
    [Object.assign(new Error('socket hang up'), { code: 'ECONNRESET' }), 'network'],
    [new Error('The request Timed Out'), 'network'],
    [new Error('Network down, you are offline'), 'offline'],
    ['FORBIDDEN', 'auth'],
    ['Too many requests', 'rate_limited'],
    [{ message: 'offline' }, 'unknown'],
    [{ code: 'constructor' }, 'unknown'],
    [new Error(''), 'unknown'],
    [null, 'unknown'],
    [undefined, 'unknown'],
  ]
  for (const [error, expected] of cases) expect(classifyTelemetryError(error), String(error)).toBe(expected)
})
