/*
 * Exercises how slide paths are recognised and how serve addresses are built. The address tests
 * send each result through the shared functions that make and parse the proxy URL, so both sides
 * have to agree on the encoding.
 */
import { expect, test } from 'vitest'
import { agentQevServeFromProxyUrl, toAgentQevServeUrl } from '#shared/agent/file-url.ts'
import { buildQevDocUrl, deckDirName, deckFromWritePaths, qevServeUrl } from './deck-paths.ts'

test('of several decks, returns the one that was begun last, with each page once', () => {
  const written = [
    '/home/agent/work/Old.slides/slides/01.html',
    'Old.slides/slides/02.html',
    'notes.md',
    'plans/New.slides/slides/02.html',
    'New.slides/slides/01.html',
    '/home/agent/New.slides/slides/02.html',
    'Old.slides/slides/03.html',
  ]
  // New was begun after Old, and the later write to Old does not move it, because a Map keeps the
  // place of a key that is set again. Page 02 stays before 01 since it was written first.
  const slides = ['New.slides/slides/02.html', 'New.slides/slides/01.html']
  expect(deckFromWritePaths(written)).toEqual({ deck: 'New', slides })
  expect(slides.map(deckDirName)).toEqual(['New', 'New'])
})

// A page must sit directly in the `slides` folder of a named `.slides` folder and end in .html or
// .htm.
test.each([
  'Plan.slides/deck.css',
  'Plan.slides/slides/theme.css',
  'Plan.slides/slides/old/01.html',
  'Plan/slides/01.html',
  '.slides/slides/01.html',
])('%s is no page of a deck', path => {
  expect([deckFromWritePaths([path]), deckDirName(path)]).toEqual([null, null])
})

test('the main process accepts the addresses of slides and documents with any name', () => {
  const ask = (servePath: string) => agentQevServeFromProxyUrl(toAgentQevServeUrl(servePath))
  // The `?`, `#`, `&` and spaces would break the URL if any segment were left unencoded.
  const slide = 'Is it #1?.slides/slides/Fünf & sechs.html'
  expect(ask(qevServeUrl('slide_serve', 'p/1', slide, 'a&b'))).toMatchObject({
    route: 'slide_serve',
    projectId: 'p/1',
    repoPath: slide,
    rev: 'a&b',
  })
  // An empty revision adds no `?v=` and is still read back as an empty string.
  expect(ask(buildQevDocUrl('p1', 'Handbook', ''))).toMatchObject({
    repoPath: 'Handbook.doc/index.html',
    rev: '',
  })
})

test('other files of a project have no such address', () => {
  expect([
    qevServeUrl('slide_serve', 'p1', 'A.slides/../secrets.txt', ''),
    qevServeUrl('slide_serve', 'p1', 'notes.txt', ''),
    qevServeUrl('slide_serve', '', 'A.slides/slides/1.html', ''),
    buildQevDocUrl('p1', '', ''),
  ]).toEqual(['', '', '', ''])
})
