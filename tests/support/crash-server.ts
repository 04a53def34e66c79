import { text } from 'node:stream/consumers'
import { startWebServer } from './web-server.ts'

/** Starts a server for crash reports, whose address goes into `VEDOVUD_CRASH_ADDRESS`. */
export const startCrashServer = async () => {
  const reports: string[] = []
  const { origin } = await startWebServer((request, response) => {
    void text(request).then(report => {
      reports.push(report)
      response.end()
    })
  })
  return { reports, address: `${origin}/` }
}
