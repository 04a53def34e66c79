// Reads and saves the documents and slides that the agent has created in a conversation.

import { VURaziClient } from '#main/foundation/http/client.ts'
import { VURaziError } from '#main/foundation/http/errors.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import { isRecord } from '#shared/outside-values.ts'
import { filledText, finiteNumber, omitUndefined, recordOf, wireList } from '#shared/read-fields.ts'
import type { DeckSlideManifest, ProjectFileEntry, SavedProjectFile } from '#shared/types/agent-home.ts'
import { checkAgentEnvelope } from '../api-envelope.ts'
import type { HomeContext } from '../home/home-context.ts'

const CANVAS_WIDTH = 1280
const CANVAS_HEIGHT = 720

const log = taggedLog('[AgentHome]')

export const projectFileOperations = ({ requests }: Pick<HomeContext, 'requests'>) => ({
  /** Throws after a failure, because windows keep an empty list as the result. */
  async getProjectFiles(projectId: string): Promise<readonly ProjectFileEntry[]> {
    try {
      const path = `/api/v1/skills/me/projects/${encodeURIComponent(projectId)}/files`
      const { files } = checkAgentEnvelope(await requests.getRecord(path))
      return wireList(files).flatMap(file => fileOf(file) ?? [])
    } catch (error) {
      log.warn('project files failed', { err: error })
      throw error
    }
  },

  async getDeckSlides(projectId: string, deckName?: string): Promise<DeckSlideManifest | null> {
    if (!projectId) return null
    try {
      const { status, data } = await requests.get('/api/project/slide_data', {
        project_id: projectId,
        is_edit_mode: false,
        with_version_history: false,
        deck: deckName || undefined,
      })
      if (status === 0) return slidesIn(data)
      log.warn('slide_data non-ok', { status: JSON.stringify(status) })
    } catch (error) {
      log.warn('slide_data failed', { err: error })
    }
    return null
  },

  fetchFileText,

  /** Replaces the text of a file that the agent has created. The server accepts no new files. */
  async saveProjectFile(
    projectId: string,
    path: string,
    text: string,
    replaces?: string,
  ): Promise<SavedProjectFile> {
    if (!projectId || !path) throw new Error('saveProjectFile: missing projectId/path')
    // The agent can write the file at any moment, so the server compares the version.
    const client = requests.clientWith(replaces ? { headers: { 'If-Match': JSON.stringify(replaces) } } : {})
    const endpoint = `/api/v1/skills/me/projects/${encodeURIComponent(projectId)}/file_save`
    await client.post(requests.addressOf(endpoint), { path, content: Buffer.from(text).toString('base64') })
    const answer = recordOf(client.data)
    const { status = 0, detail, message, produced_at: producedAt } = answer
    // A gateway's page is not a record, and means that the file is unchanged.
    if (!client.ok || !isRecord(client.data) || status !== 0)
      throw new Error(
        filledText(detail) ?? filledText(message) ?? `saveProjectFile failed (http ${client.status})`,
      )
    return omitUndefined({ producedAt: filledText(producedAt) })
  },
})

/**
 * Reads a file from the storage. Its address is the permission, so neither the user's session nor our headers are sent.
 */
const fetchFileText = async (url: string): Promise<string> => {
  if (!url) return ''
  const client = new VURaziClient({
    withStandardHeaders: false,
    responseType: 'binary',
    // The storage may quote the signature in a refusal.
    logsRefusal: false,
  })
  await client.get(url)
  const { ok, status, data } = client
  if (ok) return data instanceof Uint8Array ? new TextDecoder('utf-8', { ignoreBOM: true }).decode(data) : ''
  log.warn('fetchFileText non-2xx', { status })
  const code = 'HttpStatusError'
  throw new VURaziError(code, `fetchFileText failed (http ${status})`, { code, method: 'GET', status })
}

const fileOf = (value: unknown): ProjectFileEntry | undefined => {
  const file = recordOf(value)
  const name = filledText(file.name)
  if (!name) return undefined
  return omitUndefined({
    name,
    path: filledText(file.path) ?? name,
    kind: filledText(file.kind) ?? 'txt',
    description: filledText(file.description),
    size: finiteNumber(file.size),
    downloadUrl: filledText(file.download_url) ?? '',
    mtime: filledText(file.mtime),
  })
}

/** Null while no slide is finished. */
const slidesIn = (data: unknown): DeckSlideManifest | null => {
  const { meta_data: metaData, file_contents: contents } = recordOf(data)
  const slides = wireList(contents)
    .filter(isRecord)
    .flatMap(({ cdn_url: address, index, is_finished: isFinished }) => {
      const url = filledText(address)
      return url && isFinished !== false ? { url, index: finiteNumber(index) ?? 0 } : []
    })
    .sort((slide, other) => slide.index - other.index)
  if (slides.length === 0) return null
  const meta = recordOf(metaData)
  const canvas = recordOf(meta.canvas)
  return {
    title: filledText(meta.title) ?? '',
    width: positive(canvas.width) ?? positive(meta.width) ?? CANVAS_WIDTH,
    height: positive(canvas.height) ?? positive(meta.height) ?? CANVAS_HEIGHT,
    slides,
  }
}

const positive = (value: unknown): number | undefined => {
  const number = finiteNumber(value)
  return number !== undefined && number > 0 ? number : undefined
}
