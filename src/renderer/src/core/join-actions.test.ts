import { expect, test } from 'vitest'
import { type BuiltOn, joinActions, stackActions } from './join-actions.ts'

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

type Start = Readonly<{ start: number }>
const counting = ({ start }: Start) => ({ count: () => start })
const doubling = ({ actions }: BuiltOn<Start, typeof counting>) => ({ double: () => 2 * actions.count() })
const adding = ({ actions }: BuiltOn<Start, typeof counting | typeof doubling>) => ({
  triple: () => actions.count() + actions.double(),
})

test('a file builds on those above it in the list, never on one below', () => {
  expect(stackActions({ start: 4 }, [counting, doubling, adding]).triple()).toBe(12)
  expect(() => stackActions({ start: 4 }, [counting, counting])).toThrow('count')
  // @ts-expect-error: `doubling` stands below.
  stackActions({ start: 4 }, [counting, adding, doubling])
  // @ts-expect-error: no file offers `count`.
  stackActions({ start: 4 }, [doubling])
})
