// Where the pages of a slide deck lie in a project, and under which path the backend serves them.

import {
  isRouteScopedPath,
  isSafeRepoPath,
  QEV_SERVE_BASE,
  type QevServeRoute,
} from '#shared/agent/file-url.ts'

/** The folders before that of the deck belong to the machine on which the agent works. */
const SLIDE_PAGE = /(?:^|\/)(?<deck>[^/]+)\.slides\/slides\/(?<page>[^/]+\.html?)$/

/** The deck that the agent has begun last, with its pages in the order in which they were first written. */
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

/** The deck to which a page belongs. Null for any other file, also for what lies beside the pages. */
export const deckDirName = (path: string): string | null => SLIDE_PAGE.exec(path)?.groups?.deck ?? null

/** For `toAgentQevServeUrl`. Empty for a file that the route does not serve. */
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
