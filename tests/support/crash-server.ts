import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { afterUse } from './after-use.ts'

/** Takes the reports of crashes. The application sends them where `VEDOVUD_CRASH_ADDRESS` says. */
export const startCrashServer = async () => {
  const reports: string[] = []
  const server = createServer((request, response) => {
    void text(request).then(report => {
      reports.push(report)
      response.end()
    })
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  afterUse(() => server.close())
  return { reports, address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/` }
}
