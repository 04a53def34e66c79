/*
 * Checks how a provider's answer becomes a connection state, from a bare yes or no to a full
 * record.
 */
import { expect, test } from 'vitest'
import { _readPlatform } from './connection-state.ts'

test.each([
  [true, { connected: true, oauthUrl: null }],
  ['yes', { connected: false, oauthUrl: null }],
  [
    { connected: 'yes', oauth_url: '', sync_status: 'done', connection_status: 'needs_reconnect' },
    { connected: false, oauthUrl: null, syncStatus: null, connectionState: 'needs_reconnect' },
  ],
  [
    { connected: true, oauth_url: '/grant', sync_status: 'syncing', blocked_by_org_policy: true },
    { connected: true, oauthUrl: '/grant', syncStatus: 'syncing', connectionState: 'blocked_by_org_policy' },
  ],
])('a provider that answers %j', (value, state) => {
  // The strict comparison also rejects extra keys that are undefined, so a bare answer must yield
  // exactly two fields.
  expect(_readPlatform(value)).toStrictEqual(state)
})
