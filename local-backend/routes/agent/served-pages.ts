// Serves the pages of slide decks and documents, and the files that all of them load.

import { readFile } from 'node:fs/promises'
import { projectFiles } from '../../agent/project-files.ts'
import { type Answer, refusal } from '../../answers.ts'
import { fileAnswer } from '../../mail/files.ts'
import { type Endpoint, type Route, route } from '../../router.ts'

const PAGED_FILES = new URL('../../sample/paged/', import.meta.url)

const SHARED_TYPES = {
  'deck.css': 'text/css',
  'deck.js': 'text/javascript',
  'paged.css': 'text/css',
  'paged.js': 'text/javascript',
}

/**
 * The kind only makes two addresses. The lookup uses the project and the rest of the path.
 */
const servePages = (kind: 'slide_serve' | 'doc_serve'): Route =>
  route(`GET /api/agent_sandbox/serve/{project}/${kind}/{...path}`, ({ parameters }, { signedIn }) => {
    // `userRoute` would answer with JSON and no error status here, whereas a request without a
    // session gets a real 401 from this route.
    const store = signedIn()
    if (!store) return refusal(401, 'not_logged_in')
    return fileAnswer(store, store.of(projectFiles).find(parameters.project, parameters.path)?.content)
  })

/**
 * Each shared file has a route of its own, so its name comes from `SHARED_TYPES` and never from
 * the request. No session is needed, which fits the `public` caching for an hour.
 */
const serveShared = ([name, type]: readonly [name: string, type: string]): Route =>
  route(`GET /static/paged/${name}` satisfies Endpoint, async (): Promise<Answer> => {
    const headers = { 'content-type': type, 'cache-control': 'public, max-age=3600' }
    return { status: 200, headers, body: await readFile(new URL(name, PAGED_FILES)) }
  })

export default [
  servePages('slide_serve'),
  servePages('doc_serve'),
  ...Object.entries(SHARED_TYPES).map(serveShared),
]
