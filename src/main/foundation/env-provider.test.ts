import { expect, test } from 'vitest'
import { createAppFacts } from '#platform/process/app-facts.ts'
import { EnvProvider, type Launch } from './env-provider.ts'
import { createLoginEndpoints, sessionFileForEndpoint } from './login-endpoints.ts'

type Circumstances = Readonly<{
  variables?: Launch['variables']
  isPackaged?: boolean
  words?: readonly string[]
}>

const providerOf = ({ variables = {}, isPackaged = false, words = [] }: Circumstances = {}) =>
  new EnvProvider(createLoginEndpoints(5000), {
    variables,
    facts: { ...createAppFacts(), isPackaged, arguments: words },
  })

test.each<[string, Circumstances, string]>([
  ['the word wins, in any case', { variables: { APP_ENV: 'PROD', VEDOVUD_DEV: '1' } }, 'production'],
  ['also in a packaged build', { variables: { APP_ENV: 'dev' }, isPackaged: true }, 'development'],
  ['an unknown word counts as none', { variables: { APP_ENV: 'staging', VEDOVUD_DEV: '1' } }, 'localhost'],
  [
    'a packaged build has no development mode',
    { variables: { VEDOVUD_DEV: '1' }, isPackaged: true },
    'production',
  ],
  ['a plain run from source', {}, 'production'],
])('environment: %s', (_, circumstances, name) => {
  expect(providerOf(circumstances).environmentName).toBe(name)
})

test('a switch of the login endpoint changes every address before the listeners are called', () => {
  const provider = providerOf({ variables: { APP_ENV: 'localhost' } })
  const heard: string[] = []
  const stop = provider.onLoginEndpointChange(id => heard.push(`${id} ${provider.getURL('/api/mail')}`))

  expect([provider.updateLoginEndpoint('default'), provider.updateLoginEndpoint('elsewhere')]).toEqual([
    true,
    false,
  ])
  expect(provider.httpDomain).toBe('http://127.0.0.1:5000')
  expect(provider.restoreLoginEndpoint('enterprise')).toBe(true)
  expect(heard).toEqual(['enterprise http://127.0.0.1:5001/api/mail'])
  expect(provider.getTrackingURL()).toBe('http://127.0.0.1:5001/api/tracking/')
  expect(provider.getProbeTarget()).toEqual({ host: '127.0.0.1', port: 5001 })
  stop()
  provider.updateLoginEndpoint('default')
  expect(heard).toHaveLength(1)
})

test('an endpoint named for one launch is neither replaced nor stored', () => {
  const words = ['--login-endpoint=enterprise']
  const named = providerOf({ words })
  expect([named.restoreLoginEndpoint('default'), named.loginEndpointId]).toEqual([false, 'enterprise'])
  expect(providerOf({ words, variables: { APP_LOGIN_ENDPOINT: 'default' } }).loginEndpointId).toBe('default')

  const unknown = providerOf({ words: ['--login-endpoint=../tenant'] })
  expect(unknown.loginEndpoint).toEqual({ id: '../tenant', name: '../tenant', isDefault: false })
  expect(unknown.loginEndpointHost).toBe('www.viriroro.example')
  expect(sessionFileForEndpoint('session', unknown.loginEndpointId)).not.toMatch(/[/\\]/)
})

test('placeholders are replaced once, and codes are not changed', () => {
  const provider = providerOf()
  expect(provider.getAppAuthURL('google', 'a b/{os}')).toContain('&provider=google&code=a%20b%2F%7Bos%7D')
  expect(provider.getURL('/files/{id}?v={version}&{rest', { id: '{channel}' })).toBe(
    'https://www.viriroro.example/files/{channel}?v=&{rest',
  )
  expect(provider.getURL('/as/{is}')).toBe('https://www.viriroro.example/as/{is}')
  expect(provider.getUpdateURL()).toBe(
    `https://www.viriroro.example/api/vedovud/checkupdate/${provider.channelName}/`,
  )
  expect(provider.replacePlaceholders('{os}')).toMatch(/^(mac|win|linux)$/)
})
