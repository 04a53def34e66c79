import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Readable } from 'node:stream'
import { promisify } from 'node:util'
import sharp from 'sharp'
import x11, { type XDisplay } from 'x11'
import { afterUse } from '../after-use.ts'
import { temporaryFolder } from '../temporary-folder.ts'
import { waitFor } from '../wait-for.ts'

export type Area = Readonly<{ x: number; y: number; width: number; height: number }>

export type TestScreen = Readonly<{
  /** The value for `DISPLAY`. */
  display: string
  /** Runs a program on the screen, such as `xdotool` or `xprop`, and returns its output. */
  run(program: string, ...words: string[]): Promise<string>
  /** Returns the number of pixels in an area that are dark like text, light like paper, and coloured. */
  look(area: Area): Promise<Readonly<{ dark: number; light: number; coloured: number }>>
  /** Saves a picture of the whole screen. */
  screenshot(file: Readonly<{ path: string }>): Promise<unknown>
}>

const SIZE = { width: 1600, height: 1000 }
const Z_PIXMAP = 2
const ALL_PLANES = 0xffffffff
const [DARKEST, LIGHTEST] = [100, 200]
const COLOURED = 50

/** Starts an X server of 1600 x 1000 pixels with a window manager. */
export const startScreen = async (): Promise<TestScreen> => {
  // `setpriv` makes the screen end with this process, also when this one is killed. Programs on it end with the screen.
  const command = ['Xvfb', '-displayfd', '3', '-noreset', '-screen', '0', `${SIZE.width}x${SIZE.height}x24`]
  const server = spawn('setpriv', ['--pdeathsig', 'TERM', ...command], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  afterUse(() => server.kill())
  const [number] = await once(server.stdio[3] as Readable, 'data')
  const display = `:${String(number).trim()}`
  const env = { PATH: process.env.PATH, HOME: temporaryFolder(), DISPLAY: display }
  const run: TestScreen['run'] = async (program, ...words) =>
    (await promisify(execFile)(program, words, { env })).stdout.trim()

  const manager = spawn('openbox', { env, stdio: 'ignore' })
  afterUse(() => manager.kill())
  await waitFor('the window manager', async () => (await run('xprop', '-root')).includes('_NET_CLIENT_LIST'))
  return { display, run, ...(await openPictures(display)) }
}

/** Reads pictures from the X server, without involving the programs on it. */
const openPictures = async (display: string): Promise<Pick<TestScreen, 'look' | 'screenshot'>> => {
  const { client, screen } = await new Promise<XDisplay>((resolve, reject) =>
    x11.createClient({ shm: false, display }, (error, opened) => (error ? reject(error) : resolve(opened))),
  )
  afterUse(() => client.terminate())
  const root = screen[0]?.root ?? 0
  /** Four bytes a pixel: blue, green, red, and one without a meaning. */
  const read = async ({ x, y, width, height }: Area): Promise<Buffer> => {
    const image = await new Promise<{ data: Buffer }>((resolve, reject) =>
      client.GetImage(Z_PIXMAP, root, x, y, width, height, ALL_PLANES, (error, found) =>
        error ? reject(error) : resolve(found),
      ),
    )
    return image.data
  }
  return {
    async look(area) {
      const pixels = await read(area)
      const found = { dark: 0, light: 0, coloured: 0 }
      for (let index = 0; index < pixels.length; index += 4) {
        const [blue = 0, green = 0, red = 0] = [pixels[index], pixels[index + 1], pixels[index + 2]]
        const [least, most] = [Math.min(blue, green, red), Math.max(blue, green, red)]
        if (most < DARKEST) found.dark++
        if (least > LIGHTEST) found.light++
        if (most - least > COLOURED) found.coloured++
      }
      return found
    },
    async screenshot({ path }) {
      const pixels = await read({ x: 0, y: 0, ...SIZE })
      const picture = sharp(pixels, { raw: { ...SIZE, channels: 4 } }).removeAlpha()
      const redAndBlueSwapped = picture.recomb([
        [0, 0, 1],
        [0, 1, 0],
        [1, 0, 0],
      ])
      await redAndBlueSwapped.toFile(path)
    },
  }
}
