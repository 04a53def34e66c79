// Runs both commands of the README on a minimal Debian in a temporary folder: as root, to show that the last
// commit installs everything that it needs, and then as most people do, as an ordinary user with another language
// and time zone. Further arguments go to `npm test`: `npm run test:fresh -- --debian=12 src/platform`

import { copyFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { installDebianPackages } from './debian-packages.mjs'
import { giveUp, root, run } from './run.mjs'

const SUITES = { 12: 'bookworm', 13: 'trixie' }
const VERSION_OPTION = '--debian='
const EXTRA_CERTIFICATES = '/etc/extra-certificates.pem'

/**
 * A shell script that runs a command inside the new system. Its arguments are the system's folder, the
 * repository and the command.
 */
const ENTER = `
  system=$1 repository=$2
  shift 2
  mount --bind "$system" "$system"
  mount -t proc proc "$system/proc"
  mount --rbind /dev "$system/dev"
  mount --rbind /sys "$system/sys"
  mount --bind -o ro "$repository" "$system/origin"
  cd "$system"
  # Unlike chroot, this lets the browser of an ordinary user have its sandbox.
  pivot_root . old
  umount --lazy /old
  exec "$@"`

const INSTALL = `
  apt-get update -qq
  apt-get install -qq --no-install-recommends nodejs npm git locales tzdata >/dev/null
  localedef --inputfile=de_DE --charmap=UTF-8 de_DE.UTF-8
  ln --symbolic --force /usr/share/zoneinfo/Europe/Berlin /etc/localtime
  useradd --create-home --shell=/bin/bash ada
  git config --system safe.directory '*'
  git clone --quiet /origin ~/vedovud
  git clone --quiet /origin "/home/ada/Own projects/vedovud"
  chown --recursive ada: /home/ada`

/** Without a display, `npm start` ends by itself, with exit code 0 only if the inbox has shown mail. */
const START = `
  cd ~/vedovud
  timeout 30m npm start`

const START_AND_TEST = `
  cd ~/'Own projects/vedovud'
  timeout 30m npm start
  npm test -- "$@"`

const ORDINARY_USER = 'runuser --user=ada -- env HOME=/home/ada LC_ALL=de_DE.UTF-8'.split(' ')

/**
 * Runs a command whose mounts and processes end with it, so that removing the folder never touches this
 * machine's `/dev`.
 */
const runIsolated = (...command) => run('unshare', ['--mount', '--pid', '--fork', '--kill-child', ...command])

/** Lists the environment of the new system, which gets no other variables of this machine. */
const listVariables = ({ NODE_EXTRA_CA_CERTS, VEDOVUD_PLATFORM_PORT }) => [
  'PATH=/usr/sbin:/usr/bin:/sbin:/bin',
  'HOME=/root',
  'LANG=C.UTF-8',
  'DEBIAN_FRONTEND=noninteractive',
  ...(NODE_EXTRA_CA_CERTS ? [`NODE_EXTRA_CA_CERTS=${EXTRA_CERTIFICATES}`] : []),
  ...(VEDOVUD_PLATFORM_PORT ? [`VEDOVUD_PLATFORM_PORT=${VEDOVUD_PLATFORM_PORT}`] : []),
]

const runInside = (system, script, { user = [], args = [] } = {}) => {
  const variables = listVariables(process.env)
  const command = ['env', '-i', ...variables, ...user, 'bash', '-ec', script, 'bash', ...args]
  return runIsolated('bash', '-ec', ENTER, 'bash', system, root, ...command)
}

const createSystem = async (system, suite) => {
  const exitCode = await runIsolated('--mount-proc', 'debootstrap', '--variant=minbase', suite, system)
  if (exitCode !== 0) return exitCode
  for (const name of ['origin', 'old']) mkdirSync(join(system, name))
  for (const file of ['/etc/resolv.conf', '/etc/hosts']) copyFileSync(file, join(system, file))
  const { NODE_EXTRA_CA_CERTS } = process.env
  if (NODE_EXTRA_CA_CERTS) copyFileSync(NODE_EXTRA_CA_CERTS, join(system, EXTRA_CERTIFICATES))
  // This file keeps packages from starting their services.
  writeFileSync(join(system, 'usr/sbin/policy-rc.d'), '#!/bin/sh\nexit 101\n', { mode: 0o755 })
  return runInside(system, INSTALL)
}

const args = process.argv.slice(2)
const version = args.find(arg => arg.startsWith(VERSION_OPTION))?.slice(VERSION_OPTION.length) ?? '13'
const testArgs = args.filter(arg => !arg.startsWith(VERSION_OPTION))
if (!Object.hasOwn(SUITES, version)) giveUp(`Choose Debian ${Object.keys(SUITES).join(' or ')}.`)
if (process.getuid?.() !== 0) giveUp('Only root can set up a system in a folder.')
installDebianPackages({ isMust: true, packages: ['debian-archive-keyring', 'debootstrap'] })

const folder = mkdtempSync(join(tmpdir(), 'vedovud-fresh-'))
process.once('exit', () => rmSync(folder, { recursive: true, force: true }))
const system = join(folder, 'system')
const steps = {
  [`Debian ${version}`]: () => createSystem(system, SUITES[version]),
  'npm start as root': () => runInside(system, START),
  'npm start and npm test as an ordinary user': () =>
    runInside(system, START_AND_TEST, { user: ORDINARY_USER, args: testArgs }),
}
for (const [name, step] of Object.entries(steps)) {
  console.log(`\n== ${name}`)
  const exitCode = await step()
  if (exitCode !== 0) giveUp(`The step "${name}" failed. The output above says why.`)
}
