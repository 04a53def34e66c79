// Converts pictures that other mail programs cannot show to JPEG, for the composer.

import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { VURaziClient } from '#main/foundation/http/client.ts'
import type { ClientOptions } from '#main/foundation/http/client-options.ts'
import { fileExtension } from '#main/foundation/safe-file-name.ts'
import type { ProgramRunner } from '#platform/system/run-program.ts'
import type { Log } from '#shared/types/log.ts'

type ConverterNeeds = Readonly<{
  platform: NodeJS.Platform
  programs: Pick<ProgramRunner, 'run'>
  createClient: (options: ClientOptions) => VURaziClient
  log: Log
  /** Returns the address of the backend's API. */
  getBaseAddress: () => string
}>

export type ImageConverter = Readonly<{
  /** Null when the picture cannot be converted. Never rejects. */
  convert(bytes: Uint8Array, filename: string, mimeType: string): Promise<Uint8Array | null>
}>

const TAG = '[ImageConversion]'
const LARGEST_PICTURE_BYTES = 25 * 2 ** 20
const JPEG_QUALITY = '85'
const TIMEOUT_MS = 30_000
const HEIC_TYPE = /^image\/hei[cf]\b/i
const HEIC_EXTENSIONS: readonly string[] = ['heic', 'heif']

export const createImageConverter = (needs: ConverterNeeds): ImageConverter => ({
  async convert(bytes, filename, mimeType) {
    const { platform, log } = needs
    if (bytes.byteLength === 0 || bytes.byteLength > LARGEST_PICTURE_BYTES) {
      log.warn(`${TAG} skipped`, { size: bytes.byteLength })
      return null
    }
    const start = performance.now()
    const isHeic = HEIC_TYPE.test(mimeType) || HEIC_EXTENSIONS.includes(fileExtension(filename))
    const ofSystem = platform === 'darwin' ? await convertWithSystem(needs, bytes) : null
    const jpeg = ofSystem ?? (isHeic ? await convertOnServer(needs, bytes, filename) : null)

    const route = ofSystem ? 'sips' : isHeic ? 'server' : 'none'
    const outcome = { ok: jpeg ? 1 : 0, in: bytes.byteLength, out: jpeg?.byteLength ?? 0 }
    const elapsedMs = Math.round(performance.now() - start)
    log.info(`${TAG} convert`, { route, mime: mimeType || '-', ...outcome, elapsedMs })
    return jpeg
  },
})

const convertWithSystem = async (
  { programs, log }: ConverterNeeds,
  bytes: Uint8Array,
): Promise<Uint8Array | null> => {
  let folder: string | undefined
  try {
    folder = await mkdtemp(join(tmpdir(), 'vedovud-img-'))
    const [input, output] = [join(folder, 'in.img'), join(folder, 'out.jpg')]
    await writeFile(input, bytes, { mode: 0o600 })
    const options = ['-s', 'format', 'jpeg', '-s', 'formatOptions', JPEG_QUALITY]
    await programs.run('sips', [...options, input, '--out', output], { timeoutMs: TIMEOUT_MS })
    return jpegOrNull(await readFile(output))
  } catch (error) {
    log.warn(`${TAG} sips failed`, { reason: error })
    return null
  } finally {
    if (folder) await rm(folder, { recursive: true, force: true }).catch(() => undefined)
  }
}

const convertOnServer = async (
  { createClient, getBaseAddress, log }: ConverterNeeds,
  bytes: Uint8Array,
  filename: string,
): Promise<Uint8Array | null> => {
  try {
    const client = createClient({ withAuth: false, timeout: TIMEOUT_MS, responseType: 'binary' })
    const form = new FormData()
    form.append('file', new File([new Uint8Array(bytes)], filename || 'image.heic', { type: 'image/heic' }))
    await client.post(`${getBaseAddress()}/convert-heic`, form)
    if (client.ok && client.data instanceof Uint8Array) return jpegOrNull(client.data)
    log.warn(`${TAG} server convert failed`, { status: client.status })
  } catch (error) {
    log.warn(`${TAG} server convert failed`, { reason: error })
  }
  return null
}

/** Checks the first three bytes. */
const jpegOrNull = (bytes: Uint8Array): Uint8Array | null =>
  bytes[0] === 0xff && bytes[1] === 0xd8 && bytes[2] === 0xff ? bytes : null
