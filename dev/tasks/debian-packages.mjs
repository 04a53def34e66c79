// Installs programs and fonts that come from Debian's packages and not from npm.

import { spawnSync } from 'node:child_process'
import { giveUp } from './run.mjs'

const PACKAGES = [
  'chromium',
  'dbus',
  'desktop-file-utils',
  'dovecot-imapd',
  'fonts-noto-cjk',
  'fonts-noto-color-emoji',
  'fonts-noto-core',
  'gnome-keyring',
  'gsettings-desktop-schemas',
  // The project's own Node needs this library.
  'libatomic1',
  'libglib2.0-bin',
  'openbox',
  'python3',
  'x11-utils',
  'x11-xkb-utils',
  'xauth',
  'xdg-utils',
  'xdotool',
  'xvfb',
]

const findMissing = packages => {
  const query = spawnSync('dpkg-query', ['--list', ...packages], { encoding: 'utf8' })
  if (query.error) return []
  // Lines look like `ii  chromium  156.0  amd64`, where `ii` means installed.
  const installed = query.stdout.split('\n').filter(line => line.startsWith('ii '))
  return packages.filter(name => !installed.some(line => line.split(/[\s:]+/)[1] === name))
}

const isOffered = name => {
  const env = { ...process.env, LC_ALL: 'C.UTF-8' }
  const { stdout } = spawnSync('apt-cache', ['policy', name], { encoding: 'utf8', env })
  return /Candidate: [^(]/.test(stdout ?? '')
}

/**
 * Leaves out Chromium on Ubuntu, which has it only as a snap that cannot draw our windows. Users there have
 * to install another browser themselves.
 */
const leaveOutSnap = packages =>
  packages.includes('chromium') && isOffered('chromium-browser') && !isOffered('chromium')
    ? packages.filter(name => name !== 'chromium')
    : packages

/** How long to wait for another program that installs packages. New systems often still update themselves. */
const LOCK_LIMIT_MS = 10 * 60_000
const RETRY_S = 5

/** Runs apt-get. Returns an error message if it has failed. */
const apt = (...args) => {
  const deadline = Date.now() + LOCK_LIMIT_MS
  for (let attempt = 1; ; attempt++) {
    const { status, stdout, stderr } = spawnSync('apt-get', args, {
      encoding: 'utf8',
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive', LC_ALL: 'C.UTF-8' },
    })
    if (status === 0) return undefined
    // apt-get can wait for some of its locks by itself, but not for that of the package lists.
    if (!stderr?.includes('Could not get lock') || Date.now() > deadline)
      return `${stdout}${stderr}\nDebian's packages could not be installed. The output of apt-get above says why.`
    if (attempt === 1) console.log('Waiting for another program that installs packages …')
    spawnSync('sleep', [String(RETRY_S)])
  }
}

/**
 * Installs missing packages when run as root, and otherwise prints the command for it. With `isMust` the task
 * ends if packages are missing. Does nothing on systems without Debian packages.
 */
export const installDebianPackages = ({ isMust, packages = PACKAGES }) => {
  const missing = leaveOutSnap(findMissing(packages))
  if (missing.length === 0) return
  const report = isMust ? giveUp : console.warn
  if (process.getuid() === 0) {
    console.log(`Installing ${missing.join(', ')} …`)
    const install = () => apt('install', '--yes', '--no-install-recommends', ...leaveOutSnap(missing))
    const fault = apt('update') ?? install()
    if (fault) report(fault)
    return
  }
  report(`Some programs are missing. Install them with: sudo apt-get install ${missing.join(' ')}`)
}
