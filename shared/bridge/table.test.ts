/*
 * Checks channel names at run time and, through `expectTypeOf`, the types derived from a table.
 * Those type comparisons do nothing when the test runs: only the type checker reports a mismatch.
 */
import { expect, expectTypeOf, test } from 'vitest'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import {
  type ArgumentsOf,
  channelOf,
  type EventName,
  event,
  type NamespaceApi,
  type OperationName,
  operation,
  plainOperation,
} from './table.ts'

test('names a channel after namespace and operation, and an event without its "on"', () => {
  expect(channelOf('mail', 'listWindowRead')).toBe('mailListWindowRead')
  expect(channelOf('mail', 'onEmailsUpdated')).toBe('mailEmailsUpdated')
  // "on" is cut off only before a capital letter, so `once` stays whole and merely gets its
  // capital.
  expect(channelOf('mail', 'once')).toBe('mailOnce')
})

test('the types of both sides follow from the table', () => {
  const table = {
    rename: operation<[id: string, name: string], number>(),
    size: plainOperation<[], number>(),
    onRenamed: event<{ id: string }>(),
  } as const
  type Api = NamespaceApi<typeof table>
  expectTypeOf<Api['rename']>().toEqualTypeOf<(id: string, name: string) => Promise<IpcResult<number>>>()
  // A plain operation promises the bare value, without the `IpcResult` envelope that `rename` has.
  expectTypeOf<Api['size']>().toEqualTypeOf<() => Promise<number>>()
  expectTypeOf<Api['onRenamed']>().toEqualTypeOf<
    (listener: (payload: { id: string }) => void) => () => void
  >()
  expectTypeOf<OperationName<typeof table>>().toEqualTypeOf<'rename' | 'size'>()
  expectTypeOf<EventName<typeof table>>().toEqualTypeOf<'onRenamed'>()
  expectTypeOf<ArgumentsOf<(typeof table)['rename']>>().toEqualTypeOf<[id: string, name: string]>()
})
