/*
 * Checks that a provider is suggested only for a name and a domain around a single @, whatever the
 * case or outer spaces, and that other domains give null.
 */
import { expect, test } from 'vitest'
import { suggestedOAuthProviderFor } from './suggested-provider.ts'

test.each([
  ['ada@gmail.com', 'google'],
  [' Ada.L@GoogleMail.com ', 'google'],
  ['ada@outlook.com', 'outlook'],
  ['ada@hotmail.co.uk', 'outlook'],
  ['ada@ellison-prints.example', null],
  ['ada@gmail.com.example', null],
  ['@gmail.com', null],
  ['ada@work@gmail.com', null],
  ['ada@gmail.com@', null],
  ['gmail.com', null],
  ['', null],
  [undefined, null],
])('a sign-in as %j suggests %s', (email, provider) => {
  expect(suggestedOAuthProviderFor(email)).toBe(provider)
})
