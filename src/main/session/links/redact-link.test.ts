/*
 * Checks which parts of a link `redactLink` hides from the log and which it keeps. A table pairs
 * links with their logged form, and a second test guards the running time on very long input.
 */
import { expect, test } from 'vitest'
import { redactLink } from './redact-link.ts'

// An undefined second entry triggers the default `logged = link`, so that row expects the link
// unchanged. `tab` is normally kept, but its value `a?token=1` contains another pair and is
// hidden.
test.each([
  ['vedovud://auth/callback?Code=1&provider=google', 'vedovud://auth/callback?Code=REDACTED&provider=google'],
  ['vedovud://auth/callback#session_id=1', 'vedovud://auth/callback#session_id=REDACTED'],
  ['vedovud://x?tab=a#session_id=1&token=2', 'vedovud://x?tab=a#session_id=REDACTED&token=REDACTED'],
  ['vedovud://x?tab=a?token=1', 'vedovud://x?tab=REDACTED'],
  ['vedovud://ada:p@ss@x/y@z', 'vedovud://REDACTED@x/y@z'],
  ['vedovud://oauth/redirect?oauth_error=denied&reason=admin_consent', undefined],
  ['--no-sandbox', undefined],
])('%s in the log', (link, logged = link) => {
  expect(redactLink(link)).toBe(logged)
})

// In quadratic time, each of them would take many minutes.
test.each(['?', '#', '/', 'a'])('a link with a million "%s" is read quickly', character => {
  const link = `vedovud://x?${character.repeat(1_000_000)}`
  // Compares first and checks the boolean, so a failure does not print two texts of a million
  // characters.
  expect(redactLink(link) === link).toBe(true)
})
