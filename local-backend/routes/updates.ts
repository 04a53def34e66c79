/*
 * Offers packed releases from a folder: one route streams a single file, the other lists the
 * archives as links to the first.
 */
import { open, readdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { refusal } from '../answers.ts'
import { htmlPage } from '../http/html-page.ts'
import { route } from '../router.ts'

/**
 * Read at each request, so a changed variable takes effect without a restart.
 */
const releaseFolder = () => process.env.VEDOVUD_UPDATE_FOLDER

/**
 * Serves the releases that `npm run pack` has put into `VEDOVUD_UPDATE_FOLDER`. Without that folder there is
 * never an update.
 */
export default [
  route('GET /api/vedovud/checkupdate/{channel}/{...file}', async ({ parameters: { file } }) => {
    const folder = releaseFolder()
    if (!folder) return { status: 204 }
    // Accepts only a plain file name that starts with a letter, digit or underscore: "..",
    // ".hidden" and "a/b" all get a 404.
    if (!/^\w/.test(file) || file !== basename(file)) return refusal(404, 'no_such_file')
    const release = await open(join(folder, file)).catch(() => undefined)
    if (!release) return refusal(404, 'no_such_file')
    // The size comes from the opened file, the same one that is streamed.
    const { size } = await release.stat()
    return {
      status: 200,
      headers: { 'content-length': String(size), 'cache-control': 'no-cache' },
      body: release.createReadStream(),
    }
  }),

  /** The download page for applications that cannot update themselves. */
  route('GET /vedovud', async () => {
    // A folder that is not set or cannot be read counts as empty, so the page still appears.
    const files = await readdir(releaseFolder() ?? '').catch(() => [])
    const archives = files.filter(file => file.endsWith('.tar.gz')).sort()
    const text = archives.length
      ? 'Unpack the archive and start “install” in it.'
      : 'There is no version to download at the moment.'
    const links = archives.map(file => ({ text: file, address: `/api/vedovud/checkupdate/any/${file}` }))
    return htmlPage('Download Vedovud', text, links)
  }),
]
