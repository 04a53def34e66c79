/*
 * Checks the joining of action files both at run time and, through the expected type errors, in
 * the type check.
 */
import { expect, test } from 'vitest'
import { type BuiltOn, joinActions } from './join-actions.ts'

type Start = Readonly<{ start: number }>
const counting = ({ start }: Start) => ({ count: () => start })
/**
 * `actions` is still being filled when this runs, so `count` is looked up only when `double` is
 * called. That is why the wrong orders below fail only the type check.
 */
const doubling = ({ actions }: BuiltOn<Start, typeof counting>) => ({ double: () => 2 * actions.count() })
const adding = ({ actions }: BuiltOn<Start, typeof counting | typeof doubling>) => ({
  triple: () => actions.count() + actions.double(),
})

test('each file may use those above it in the list, but none below', () => {
  // 4 + 2 * 4 = 12.
  expect(joinActions({ start: 4 }, [counting, doubling, adding]).triple()).toBe(12)
  expect(() => joinActions({ start: 4 }, [counting, counting])).toThrow('count')
  // @ts-expect-error: `doubling` stands below.
  joinActions({ start: 4 }, [counting, adding, doubling])
  // @ts-expect-error: no file offers `count`.
  joinActions({ start: 4 }, [doubling])
})
