/*
 * Tests the image converter against a local backend and a fake program runner, so no real system
 * tool is started. The platform decides the route: Linux and Windows ask the server, macOS tries
 * `sips` first. The tests count the requests at the backend and read the collected log lines to
 * see which route was taken.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { VURaziClient } from '#main/foundation/http/client.ts'
import { toLogLine } from '#shared/log-line.ts'
import type { LogWriter } from '#shared/types/log.ts'
import { startBackend } from '#tests/support/local-backend.ts'
import { createImageConverter } from './image-conversion.ts'

const heic = readFileSync(join(import.meta.dirname, 'fixtures/two-colours.heic'))
const jpeg = Buffer.from([0xff, 0xd8, 0xff, 0xe0])

/**
 * `run` takes the place of the tool's work: it may write the output file, or throw to make the
 * tool fail. By default it does nothing.
 */
const openConverter = async (
  platform: NodeJS.Platform,
  run: (words: readonly string[]) => void = () => undefined,
) => {
  const backend = await startBackend({ messagesPerMailbox: 0 })
  const lines: string[] = []
  const note: LogWriter = (...words) => void lines.push(toLogLine(...words))
  const converter = createImageConverter({
    platform,
    programs: {
      run: async (program, words) => {
        // Runs for every started program, so a test fails if the converter starts anything but
        // `sips`.
        expect(program).toBe('sips')
        run(words)
        return ''
      },
    },
    createClient: options => new VURaziClient(options),
    log: { debug: note, info: note, warn: note, error: note },
    getBaseAddress: () => backend.origins.default,
  })
  return { ...backend, ...converter, lines }
}

test('a HEIC picture is converted to JPEG by the server, recognised by its name or its type', async () => {
  const { convert, requests } = await openConverter('linux')
  const converted = await convert(heic, 'IMG_1.HEIC', '')
  const { data, info } = await sharp(converted ?? undefined)
    .raw()
    .toBuffer({ resolveWithObject: true })
  expect([info.width, info.height]).toEqual([64, 64])
  // The first three bytes are the red, green and blue of the top left pixel, the last three those
  // of the bottom right one. The left must be strong in blue and the right in red, which shows
  // that the picture itself survived and not only its size.
  const [left, right] = [data.subarray(0, 3), data.subarray(-3)]
  expect([(left[2] ?? 0) > 150, (right[0] ?? 0) > 150]).toEqual([true, true])
  expect(await convert(heic, '', 'image/heif')).toEqual(converted)
  // Two conversions of the same picture make two requests, so the second result did not come from
  // a cache.
  expect(requests.to('POST /convert-heic')).toHaveLength(2)
})

test('invalid data, other pictures and too large ones are not converted', async () => {
  const { convert, requests, lines, faults } = await openConverter('win32')
  expect(await convert(Buffer.from('no picture'), 'a.heic', 'image/heic')).toBeNull()
  // The server reports success but sends no picture, so the converter has to check the body and
  // not only the status.
  faults.plan('POST /convert-heic', { answer: { status: 200, body: 'no picture' } })
  expect(await convert(heic, 'a.heic', 'image/heic')).toBeNull()
  faults.plan('POST /convert-heic', { drop: 'before-effect' })
  expect(await convert(heic, 'a.heic', 'image/heic')).toBeNull()
  // Invalid data, an invalid answer and a dropped connection each reached the server once.
  expect(requests.to('POST /convert-heic')).toHaveLength(3)
  // An empty picture, and one of 26,214,401 bytes, which is a single byte above 25 MiB.
  for (const bytes of [new Uint8Array(), new Uint8Array(25 * 2 ** 20 + 1)])
    expect(await convert(bytes, 'a.heic', 'image/heic')).toBeNull()
  expect(await convert(jpeg, 'a.png', 'image/png')).toBeNull()
  // Still three: the empty, the too large and the PNG picture were turned away before any request.
  expect(requests.to('POST /convert-heic')).toHaveLength(3)
  expect(lines.at(-1)).toMatch(/convert route:none mime:image\/png ok:0 in:4 out:0 elapsed_ms:\d+$/)
})

test("macOS converts every picture with the system's tool and asks the server only when that fails", async () => {
  const folders: string[] = []
  const { convert, requests, lines } = await openConverter('darwin', words => {
    // The output path is the last argument. Its folder is remembered for the check at the end of
    // the test.
    const [output = ''] = words.slice(-1)
    folders.push(dirname(output))
    const fixed = ['-s', 'format', 'jpeg', '-s', 'formatOptions', '85']
    expect(words).toEqual([
      ...fixed,
      join(dirname(output), 'in.img'),
      '--out',
      join(dirname(output), 'out.jpg'),
    ])
    // Index 6 is the input path, after the six fixed words. Throwing for the HEIC picture makes
    // the tool fail, which sends the converter to the server.
    if (readFileSync(words[6] ?? '').equals(heic)) throw new Error('unreadable')
    writeFileSync(output, jpeg)
  })
  expect(await convert(Buffer.from('tiff'), 'a.tiff', 'image/tiff')).toEqual(jpeg)
  expect(requests.to('POST /convert-heic')).toHaveLength(0)
  expect((await convert(heic, 'a.heic', ''))?.byteLength).toBeGreaterThan(100)
  expect(lines.filter(line => line.includes('route:'))).toEqual([
    expect.stringContaining('route:sips'),
    expect.stringContaining('route:server'),
  ])
  // The temporary folders must be gone after the success and after the failure.
  expect(folders.filter(existsSync)).toEqual([])
})
