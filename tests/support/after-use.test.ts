import { beforeAll, expect, test } from 'vitest'
import { afterUse, closeAll } from './after-use.ts'

const closed: string[] = []

beforeAll(() => {
  afterUse(() => closed.push('folder'))
  afterUse(() => Promise.reject(new Error('The application hangs')))
})

test('a clean-up that fails does not prevent the others', async () => {
  await expect(closeAll()).rejects.toThrow('The application hangs')
  expect(closed).toEqual(['folder'])
})
