/*
 * Checks, through `SkillsApiError.fromResponse`, how refusal bodies of different shapes turn into
 * a code, a message and a status.
 */
import { expect, test } from 'vitest'
import { SkillsApiError } from './skill-errors.ts'

// An empty `message` is still a string, so in the `USE_DELETE_INSTEAD` row `msg` is not consulted
// and the fallback is used. In the `Owned_Limit` row `message` is absent, so `msg` counts.
test.each<[body: unknown, code: string, message: string]>([
  [{ detail: 'SKILL_EXISTS:  Taken\nalready ' }, 'skill_exists', 'Taken\nalready'],
  [{ detail: 'gk_off:' }, 'gk_off', 'fallback'],
  [{ detail: 'Error: try again' }, 'unknown', 'Error: try again'],
  [{ detail: { code: '', error_code: 'Owned_Limit', msg: 'Too many' } }, 'owned_limit', 'Too many'],
  [{ detail: { code: 'USE_DELETE_INSTEAD', message: '', msg: 'x' } }, 'use_delete_instead', 'fallback'],
  [{ detail: { message: 'Only words' } }, 'unknown', 'Only words'],
  [{ detail: [{ msg: 'x' }], message: 'Bad request' }, 'unknown', 'Bad request'],
  ['x'.repeat(700), 'unknown', 'x'.repeat(500)],
  [{}, 'unknown', 'fallback'],
  [['x'], 'unknown', 'fallback'],
  [null, 'unknown', 'fallback'],
])('reads why a skill request was refused from the body %j', (body, code, message) => {
  expect(SkillsApiError.fromResponse(409, body, 'fallback')).toMatchObject({ code, message, status: 409 })
})
