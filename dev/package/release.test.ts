/*
 * Checks a release from packing to download: it packs a small folder with a fresh key pair, lets
 * the local backend serve the result and reads it back over HTTP. The values in the feed are then
 * compared with the downloaded archive itself, and the signature is verified with the public key.
 */
import { createHash, generateKeyPairSync, verify } from 'node:crypto'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { releaseChannelOf } from '#main/foundation/release-channel.ts'
import { startBackend } from '#tests/support/local-backend.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { createRelease } from './release.ts'

test('the local backend serves a release that the public key confirms, and no other file', async () => {
  const { channelName } = releaseChannelOf(process.platform, process.arch)
  const { origins } = await startBackend({ messagesPerMailbox: 0 })
  const ask = (file: string) => fetch(`${origins.default}/api/vedovud/checkupdate/${channelName}/${file}`)
  // Until the update folder is set further down, the channel's feed is answered with 204, which
  // means no content.
  expect((await ask(`${channelName}.yml`)).status).toBe(204)

  const [folder, releaseFolder] = [
    join(temporaryFolder(), 'vedovud-2.0.0'),
    join(temporaryFolder(), 'releases'),
  ]
  for (const path of [folder, releaseFolder]) mkdirSync(path)
  writeFileSync(join(folder, 'install'), 'program')
  // Lies beside the release folder, so '..%2Fsecret' below names a file that exists, and its 404
  // does not come from a missing file.
  writeFileSync(join(releaseFolder, '../secret'), 'secret')
  const { privateKey, publicKey } = generateKeyPairSync('ed25519')
  const signingKey = privateKey.export({ type: 'pkcs8', format: 'pem' }).toString()
  await createRelease(folder, releaseFolder, '2.0.0', signingKey)
  vi.stubEnv('VEDOVUD_UPDATE_FOLDER', releaseFolder)

  const feed = await (await ask(`${channelName}.yml`)).text()
  const readValue = (name: string) => new RegExp(`\\b${name}: (.+)`).exec(feed)?.[1] ?? ''
  const archive = Buffer.from(await (await ask(readValue('url'))).arrayBuffer())
  const sha512 = createHash('sha512').update(archive).digest('base64')
  // The signature covers these four values in this order, one per line, so signRelease must join
  // them alike. Ed25519 does its own hashing, hence the null algorithm.
  const signed = Buffer.from([channelName, '2.0.0', archive.length, sha512].join('\n'))
  expect(verify(null, signed, publicKey, Buffer.from(readValue('signature'), 'base64'))).toBe(true)
  expect([readValue('version'), readValue('size'), readValue('sha512')]).toEqual([
    '2.0.0',
    String(archive.length),
    sha512,
  ])
  const page = await (await fetch(`${origins.default}/vedovud?from=vedovud_desktop_reinstall`)).text()
  const download = await fetch(origins.default + /href="(.+?)"/.exec(page)?.[1])
  expect(Buffer.from(await download.arrayBuffer()).equals(archive)).toBe(true)
  for (const file of ['..%2Fsecret', '', '.', 'missing'])
    expect([file, (await ask(file)).status]).toEqual([file, 404])
  vi.unstubAllEnvs()
})
