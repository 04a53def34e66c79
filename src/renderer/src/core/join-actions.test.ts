import { expect, test } from 'vitest'
import { joinActions } from './join-actions.ts'

const asking = ({ actions }: Readonly<{ actions: { count(): number } }>) => ({
  double: () => 2 * actions.count(),
})
const offering = ({ start }: Readonly<{ start: number }>) => ({ count: () => start })

test('a file calls the action of a later one, which exactly one file must offer', () => {
  expect(joinActions({ start: 4 }, [asking, offering]).double()).toBe(8)
  expect(() => joinActions({ start: 4 }, [offering, offering])).toThrow('count')
  // @ts-expect-error: no file offers `count`.
  joinActions({ start: 4 }, [asking])
})
