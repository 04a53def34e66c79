/*
 * Checks the window policies by comparing what each function returns with literal values. The
 * functions are pure, so no window or setup is needed.
 */
import { expect, test } from 'vitest'
import { emailDetailWindowKey, isStrovaneBlockedAuthPathname, teamsAppJoinUrl } from './window-policies.ts'

test('a conversation has one reader window, and a message without a conversation has its own', () => {
  expect(emailDetailWindowKey({ accountId: 'a', threadId: 't', emailId: '1' })).toBe('a:t')
  // An empty `threadId` falls through `||` to the message id. With `??` the key would be 'a:',
  // shared by such messages of one account.
  expect(emailDetailWindowKey({ accountId: 'a', threadId: '', emailId: '1' })).toBe('a:1')
})

test('the embedded page cannot open sign-in or sign-out pages', () => {
  // '/API/Login/next' is lowercased and then matches by the prefix '/api/login/'. '/loginhelp'
  // stays allowed because a slash must follow a blocked path.
  expect(['/API/Login/next', '/login', '/loginhelp', '/'].map(isStrovaneBlockedAuthPathname)).toEqual([
    true,
    true,
    false,
    false,
  ])
})

// 'evilteams.microsoft.com' fails because a subdomain needs a dot before the Teams host. '#x' is
// lost because only path and query are copied.
test.each([
  [
    'https://teams.microsoft.com/l/meetup-join/19%3a/0?context=%7b%7d#x',
    'msteams:/l/meetup-join/19%3a/0?context=%7b%7d',
  ],
  ['http://eu.Teams.microsoft.com/L/Meetup-Join/x', 'msteams:/L/Meetup-Join/x'],
  ['https://teams.microsoft.com/l/meetup-join/', undefined],
  ['https://evilteams.microsoft.com.example/l/meetup-join/x', undefined],
  ['https://evilteams.microsoft.com/l/meetup-join/x', undefined],
  ['msteams:/l/meetup-join/x', undefined],
  ['no link', undefined],
])('a meeting link opens in its application: %s', (link, expected) => {
  expect(teamsAppJoinUrl(link)).toBe(expected)
})
