import { expect, test, vi } from 'vitest'
import { allowedStrovaneOrigins } from '../embedded-page/origins.ts'
import { clearWebSessionData } from './web-session.ts'

const ORIGINS = allowedStrovaneOrigins(['https://www.viriroro.example', 'http://127.0.0.1:4870'])

test('the pages of the backend may come from each of its hosts, with and without "www."', () => {
  expect([...ORIGINS]).toEqual([
    'https://www.viriroro.example',
    'https://viriroro.example',
    'http://127.0.0.1:4870',
  ])
})

test('a browser that never answers does not hold up the sign-out', async () => {
  const clearData = vi.fn(() => new Promise<void>(() => undefined))
  await clearWebSessionData(Promise.resolve({ clearData }), ORIGINS, 20)
  expect(clearData).toHaveBeenCalledWith([...ORIGINS])
})
