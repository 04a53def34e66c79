/*
 * Lists the files of a project, saves new versions of them and describes the slides of a deck. The
 * three routes work on the same project files in the user's store. The list and the deck give no
 * contents but signed addresses at the file origin, from which a client loads them.
 */
import { hash } from 'node:crypto'
import { z } from 'zod'
import { isRouteScopedPath } from '#shared/agent/file-url.ts'
import { agentRoute } from '../../agent/agent-route.ts'
import { kindOf, nameOf } from '../../agent/delivery.ts'
import { projectFiles } from '../../agent/project-files.ts'
import { signedFiles } from '../../agent/signed-files.ts'
import { json, ok, refusal } from '../../answers.ts'
import { SLIDE_SIZE } from '../../sample/slides.ts'

/** Whether a path is a page of a deck or document. Lists of files leave these out. */
const isServedPage = (path: string): boolean =>
  isRouteScopedPath('slide_serve', path) || isRouteScopedPath('doc_serve', path)

export default [
  agentRoute('GET /api/v1/skills/me/projects/{id}/files', ({ parameters }, agent, { store, fileOrigin }) => {
    const projectId = String(parameters.id)
    if (!agent.projects.get(projectId)) return refusal(404, 'project_not_found', 'There is no such project')
    const delivered = store
      .of(projectFiles)
      .all(projectId)
      .filter(({ path }) => !isServedPage(path))
    return json({
      files: delivered.map(file => ({
        name: nameOf(file.path),
        path: file.path,
        kind: kindOf(file.path),
        description: file.description,
        size: file.content.size,
        download_url: store.of(signedFiles).sign(fileOrigin, file),
        mtime: file.modifiedAt,
      })),
    })
  }),

  /** Saves a new version of a file that the agent has delivered. Other files cannot be changed. */
  agentRoute('POST /api/v1/skills/me/projects/{id}/file_save', (request, _, { store }) => {
    const projectId = String(request.parameters.id)
    const { path, content } = request.readBody(z.object({ path: z.string(), content: z.base64() }))
    const files = store.of(projectFiles)
    const file = files.find(projectId, path)
    if (!file) return refusal(404, 'file_not_found', 'There is no such file')
    // `if-match` holds the SHA-256 of the text that the client started from, in the double quotes
    // that `JSON.stringify` adds. If the stored text is another one by now, the hashes differ and
    // the 412 keeps this save from replacing it. Without the header, nothing is compared. A file
    // without text is hashed as empty text.
    const expected = request.headers['if-match']
    if (expected && expected !== JSON.stringify(hash('sha256', file.content.text ?? '')))
      return refusal(412, 'file_changed', 'The file has changed')
    // The spread keeps the other fields of the file, such as its description, and only the content
    // is replaced. It arrives as Base64 and is stored as decoded text.
    files.put(projectId, { ...file, content: Buffer.from(content, 'base64').toString() })
    // `file` was read before the save, so the new time has to come from another lookup.
    return ok({ produced_at: files.find(projectId, path)?.modifiedAt })
  }),

  agentRoute('GET /api/project/slide_data', (request, _, { store, fileOrigin }) => {
    const asked = request.readQuery(z.object({ project_id: z.string(), deck: z.string().optional() }))
    // Drops files that are no slides, and puts `deck` and `index` of the others next to the file
    // itself.
    const slides = store
      .of(projectFiles)
      .all(asked.project_id)
      .flatMap(file => (file.slide ? [{ ...file.slide, file }] : []))
    // Without `deck` in the query, the deck of the first slide is meant. A project without slides
    // leaves the name undefined and the deck empty, which the check below answers with -2.
    const name = asked.deck ?? slides[0]?.deck
    const deck = slides.filter(slide => slide.deck === name)
    if (deck.length === 0) return json({ status: -2, message: 'There is no such deck.' })
    return ok({
      data: {
        meta_data: { title: name, canvas: SLIDE_SIZE },
        file_contents: deck.map(({ index, file }) => ({
          index,
          cdn_url: store.of(signedFiles).sign(fileOrigin, file),
          is_finished: true,
        })),
      },
    })
  }),
]
