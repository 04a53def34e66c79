import { writeFile } from 'node:fs/promises'
import { programRunner } from '#platform/system/run-program.ts'

/**
 * Marks a file as downloaded, as browsers do. Windows and macOS then ask before they run it as a program, and Office
 * opens it without macros.
 */
export const markAsDownloaded = async (path: string, platform: NodeJS.Platform): Promise<void> => {
  // Some file systems, as on memory sticks, have no such marks.
  await marks[platform]?.(path).catch(() => undefined)
}

const marks: Partial<Record<NodeJS.Platform, (path: string) => Promise<unknown>>> = {
  win32: path => writeFile(`${path}:Zone.Identifier`, '[ZoneTransfer]\r\nZoneId=3\r\n'),
  darwin: path => {
    const seconds = Math.floor(Date.now() / 1000).toString(16)
    return programRunner.run('xattr', ['-w', 'com.apple.quarantine', `0081;${seconds};Vedovud;`, path])
  },
}
