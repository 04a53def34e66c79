// Creates the archive that users download, and the feed file by which installed applications find it.

import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { createReadStream, statSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { releaseChannelOf } from '#main/foundation/release-channel.ts'
import { signRelease } from '#platform/updater/signed-release.ts'

export type ReleaseFiles = Readonly<{ archive: string; feed: string; size: number }>

/**
 * Packs the folder, whose name users will see when they unpack it. Without a key, no installed application
 * updates to this release.
 */
export const createRelease = async (
  packageFolder: string,
  releaseFolder: string,
  version: string,
  signingKey?: string,
): Promise<ReleaseFiles> => {
  const { channelName: channel } = releaseChannelOf(process.platform, process.arch)
  const archive = join(releaseFolder, `vedovud-${version}-linux-${process.arch}.tar.gz`)
  const order = ['--sort=name', '--owner=0', '--group=0', '--numeric-owner', '--hard-dereference']
  const place = ['--directory', dirname(packageFolder), basename(packageFolder)]
  execFileSync('tar', ['--create', '--gzip', '--file', archive, ...order, ...place], { stdio: 'inherit' })

  const hash = createHash('sha512')
  await pipeline(createReadStream(archive), hash)
  const { size } = statSync(archive)
  const sha512 = hash.digest('base64')
  const feed = join(releaseFolder, `${channel}.yml`)
  const lines = [
    `version: ${version}`,
    'files:',
    `  - url: ${basename(archive)}`,
    `    size: ${size}`,
    `    sha512: ${sha512}`,
    ...(signingKey ? [`signature: ${signRelease({ channel, version, size, sha512 }, signingKey)}`] : []),
  ]
  writeFileSync(feed, `${lines.join('\n')}\n`)
  return { archive, feed, size }
}
