// The paths of slides in a project, and the addresses under which the backend serves them.

import {
  isRouteScopedPath,
  isSafeRepoPath,
  QEV_SERVE_BASE,
  type QevServeRoute,
} from '#shared/agent/file-url.ts'

/** Ignores the folders before the deck, which belong to the machine on which the agent works. */
const SLIDE_PAGE = /(?:^|\/)(?<deck>[^/]+)\.slides\/slides\/(?<page>[^/]+\.html?)$/

/** Finds the deck that the agent has begun last. Its pages are in the order in which they were first written. */
export const deckFromWritePaths = (
  paths: readonly string[],
): Readonly<{ deck: string; slides: readonly string[] }> | null => {
  const decks = new Map<string, Set<string>>()
  for (const path of paths) {
    const { deck, page } = SLIDE_PAGE.exec(path)?.groups ?? {}
    if (!deck || !page) continue
    const slides = decks.get(deck) ?? new Set()
    decks.set(deck, slides.add(`${deck}.slides/slides/${page}`))
  }
  const last = [...decks].at(-1)
  return last ? { deck: last[0], slides: [...last[1]] } : null
}

/** Returns the deck that a page belongs to, or null for any file that is no page of a deck. */
export const deckDirName = (path: string): string | null => SLIDE_PAGE.exec(path)?.groups?.deck ?? null

/** Builds an address for `toAgentQevServeUrl`. Empty if the route does not serve the file. */
export const qevServeUrl = (
  route: QevServeRoute,
  projectId: string,
  repoPath: string,
  rev: string,
): string => {
  if (!projectId || !isSafeRepoPath(repoPath) || !isRouteScopedPath(route, repoPath)) return ''
  const place = [projectId, route, ...repoPath.split('/')].map(encodeURIComponent).join('/')
  return `${QEV_SERVE_BASE}/${place}${rev && `?v=${encodeURIComponent(rev)}`}`
}

export const buildQevDocUrl = (projectId: string, docName: string, rev: string): string =>
  docName && qevServeUrl('doc_serve', projectId, `${docName}.doc/index.html`, rev)
