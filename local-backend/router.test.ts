/*
 * Checks which endpoint pattern takes a request when several of them match, and that a handler's
 * parameter types follow from the path text. The first test sorts the patterns by precision and
 * takes the first that matches, and the second is about types.
 */
import { expect, expectTypeOf, test } from 'vitest'
import { byPrecision, type Endpoint, matcherOf } from './http/endpoints.ts'
import { route } from './router.ts'

/**
 * The broadest pattern stands first here, so a lookup in this order would give `GET /files/new` to
 * `{...path}`. The sort has to move the literal path ahead.
 */
const endpoints: Endpoint[] = [
  'GET /files/{...path}',
  'GET /files/{id}',
  'GET /files/new',
  'DELETE /files/{id}',
  'POST /files/{id}/copies/{copy}',
]

// An encoded slash does not split a segment: `a%2Fb` still fits `{id}` and is decoded afterwards,
// while `2026/may` has two segments and is left to `{...path}`.
test.for([
  ['GET', '/files/new', 'GET /files/new', {}],
  ['HEAD', '/files/new', 'GET /files/new', {}],
  ['GET', '/files/a%2Fb%20%E6%97%85', 'GET /files/{id}', { id: 'a/b 旅' }],
  ['GET', '/files/2026/may', 'GET /files/{...path}', { path: '2026/may' }],
  ['DELETE', '/files/new', 'DELETE /files/{id}', { id: 'new' }],
  ['POST', '/files/7/copies/x.y', 'POST /files/{id}/copies/{copy}', { id: '7', copy: 'x.y' }],
  ['PUT', '/files/7', undefined, undefined],
  ['GET', '/my/files/new', undefined, undefined],
] as const)('%s %s is taken by %s', ([method, path, expected, parameters]) => {
  const sorted = endpoints.map(endpoint => ({ endpoint })).sort(byPrecision)
  const taker = sorted.find(({ endpoint }) => matcherOf(endpoint)({ method, path }))?.endpoint
  expect(taker).toBe(expected)
  expect(taker && matcherOf(taker)({ method, path })).toEqual(parameters)
})

test('a handler sees the parameters that its path names, and no others', () => {
  // `route` just returns the definition, so this handler is not run here. The expectation inside
  // it is settled by the type checker.
  route('GET /files/{id}/{...path}', ({ parameters }) => {
    expectTypeOf(parameters).toEqualTypeOf<Readonly<Record<'id' | 'path', string>>>()
    return { status: 200 }
  })
})
