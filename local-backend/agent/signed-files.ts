// Serves files of the agent to anybody who has their signed address. This is a server of its own, which gets
// no sessions.

import type { Answer } from '../answers.ts'
import { randomText } from '../http/random-text.ts'
import { fileAnswer } from '../mail/files.ts'
import { route } from '../router.ts'
import type { SampleAttachment } from '../sample/records.ts'
import type { UserStore } from '../store/user-store.ts'
import { nameOf } from './delivery.ts'
import type { ProjectFile } from './project-records.ts'

const LIFETIME_MS = 10 * 60_000

type Grant = Readonly<{ content: SampleAttachment; expiresAt: number }>

/** The signed addresses of a user that have been given out. */
export const signedFiles = (_: UserStore) => {
  const grants = new Map<string, Grant>()
  return {
    sign(origin: string, { path, content }: ProjectFile): string {
      for (const [signature, { expiresAt }] of grants) if (expiresAt <= Date.now()) grants.delete(signature)
      const signature = randomText()
      grants.set(signature, { content, expiresAt: Date.now() + LIFETIME_MS })
      return `${origin}/agent-files/${encodeURIComponent(nameOf(path))}?sig=${signature}`
    },

    find(signature: string): SampleAttachment | undefined {
      const grant = grants.get(signature)
      return grant && grant.expiresAt > Date.now() ? grant.content : undefined
    },

    /** Ends all addresses at once. For tests. */
    expire: (): void => grants.clear(),
  }
}

/** Refuses as storage servers do: with an XML document, which an application must not take for the file. */
const refuse = (status: number, code: string): Answer => ({
  status,
  headers: { 'content-type': 'application/xml' },
  body: `<?xml version="1.0" encoding="utf-8"?><Error><Code>${code}</Code></Error>`,
})

export const signedFileRoutes = [
  route('GET /agent-files/{name}', async ({ headers, query }, { reachableUsers }) => {
    if (Object.keys(headers).some(name => name === 'cookie' || name.startsWith('vx-')))
      return refuse(400, 'UnsupportedHeader')
    for (const store of reachableUsers()) {
      const content = store.of(signedFiles).find(query.get('sig') ?? '')
      if (content) return fileAnswer(store, content)
    }
    return refuse(403, 'AuthenticationFailed')
  }),
]
