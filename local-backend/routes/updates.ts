import { open } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { refusal } from '../answers.ts'
import { route } from '../router.ts'

/** The releases that `npm run pack` has put into `VEDOVUD_UPDATE_FOLDER`. Without that folder there is never an update. */
export default [
  route('GET /api/vedovud/checkupdate/{channel}/{...file}', async ({ parameters: { file } }) => {
    const folder = process.env.VEDOVUD_UPDATE_FOLDER
    if (!folder) return { status: 204 }
    if (!/^\w/.test(file) || file !== basename(file)) return refusal(404, 'no_such_file')
    const release = await open(join(folder, file)).catch(() => undefined)
    if (!release) return refusal(404, 'no_such_file')
    const { size } = await release.stat()
    return {
      status: 200,
      headers: { 'content-length': String(size), 'cache-control': 'no-cache' },
      body: release.createReadStream(),
    }
  }),
]
