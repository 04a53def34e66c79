// Installs the npm packages of the lock file. Must also run on old versions of Node.

import { existsSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { environment, giveUp, root, run } from './run.mjs'

const readPackages = path => JSON.parse(readFileSync(join(root, path), 'utf8')).packages

/** npm's own record of the installed packages. */
const RECORD = 'node_modules/.package-lock.json'

const isInstalled = wanted => {
  if (!existsSync(join(root, RECORD))) return false
  const installed = readPackages(RECORD)
  return Object.entries(wanted).every(([path, { version, optional }]) => {
    if (path === '') return true
    return installed[path] ? installed[path].version === version : optional
  })
}

const runNpm = async (node, args, folder = root) => {
  const npm = process.env.npm_execpath
  if (!npm) giveUp('The dependencies are missing or outdated. `npm start` and `npm test` install them.')
  // Older versions of npm cause deprecation warnings in newer versions of Node, about which users can do
  // nothing.
  const words = ['--no-deprecation', npm, ...args, '--no-audit', '--no-fund', '--loglevel=error']
  const exitCode = await run(node, words, {
    cwd: folder,
    env: { ...environment, PATH: [dirname(node), environment.PATH].join(delimiter) },
    shell: false,
  })
  if (exitCode !== 0) giveUp('npm could not install the dependencies. Its output above says why.')
}

const findProjectNode = wanted =>
  Object.entries(wanted).find(
    ([path, { os, cpu }]) =>
      path.startsWith('node_modules/node-') &&
      [os].flat().includes(process.platform) &&
      [cpu].flat().includes(process.arch),
  ) ?? giveUp(`Vedovud cannot run here: there is no Node for ${process.platform} on ${process.arch}.`)

/**
 * Runs `install` with the project's own Node. npm leaves out optional packages that do not fit the Node on
 * which it runs. An old Node therefore only installs the project's Node into a temporary folder, and that one
 * installs the rest.
 */
const withProjectNode = async ([path, entry], install) => {
  if (Number.parseInt(process.versions.node, 10) >= Number.parseInt(entry.version, 10))
    return install(process.execPath)

  const folder = mkdtempSync(join(tmpdir(), 'vedovud-node-'))
  const removeFolder = () => rmSync(folder, { recursive: true, force: true })
  // Also removes the folder when npm fails, which ends the task at once.
  process.once('exit', removeFolder)
  const dependencies = { [path.replace('node_modules/', '')]: entry.version }
  const lock = { lockfileVersion: 3, packages: { '': { dependencies }, [path]: entry } }
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ dependencies }))
  writeFileSync(join(folder, 'package-lock.json'), JSON.stringify(lock))
  await runNpm(process.execPath, ['ci'], folder)
  await install(join(folder, path, entry.bin.node))
  removeFolder()
}

/**
 * Creates the link to the project's Node, which npm up to version 10 leaves out. Every program of the project
 * starts through it.
 */
const linkProjectNode = ([path, entry]) => {
  const link = join(root, 'node_modules/.bin/node')
  if (process.platform === 'win32' || existsSync(link)) return
  symlinkSync(join('..', path.replace('node_modules/', ''), entry.bin.node), link)
}

/** Installs the packages, unless they already match the lock file. */
export const installDependencies = async () => {
  const wanted = readPackages('package-lock.json')
  const projectNode = findProjectNode(wanted)
  if (!isInstalled(wanted)) {
    console.log('Installing the dependencies …')
    // An existing folder is only updated, because other programs may be running from it.
    const args = existsSync(join(root, RECORD)) ? ['install', '--no-save'] : ['ci']
    await withProjectNode(projectNode, node => runNpm(node, args))
  }
  linkProjectNode(projectNode)
}
