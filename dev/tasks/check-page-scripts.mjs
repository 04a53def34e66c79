// Checks the scripts of Vue components for forgotten promises. The linter that knows types cannot read
// components, so their scripts are written to a temporary folder as plain files, with the same line numbers
// and working imports.

import { spawnSync } from 'node:child_process'
import { globSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { parse } from 'vue/compiler-sfc'
import { root } from './run.mjs'

mkdirSync(join(root, 'build'), { recursive: true })
const folder = mkdtempSync(join(root, 'build/page-scripts-'))
const write = (path, text) => {
  const target = join(folder, path)
  mkdirSync(dirname(target), { recursive: true })
  writeFileSync(target, text)
}

/** Returns the source with every line emptied that is not part of a script. */
const scriptsOf = source => {
  const { script, scriptSetup } = parse(source).descriptor
  const lines = source.split('\n').map(() => '')
  for (const { content, loc } of [script, scriptSetup].filter(Boolean))
    lines.splice(loc.start.line - 1, content.split('\n').length, ...content.split('\n'))
  return lines.join('\n')
}

for (const path of globSync('src/renderer/**/*.vue', { cwd: root }))
  write(`${path}.ts`, scriptsOf(readFileSync(join(root, path), 'utf8')))
write(
  'tsconfig.json',
  JSON.stringify({
    extends: '../../tsconfig.page.json',
    compilerOptions: { rootDirs: ['../..', '.'] },
    include: ['src'],
    exclude: [],
  }),
)
write('.oxlintrc.json', JSON.stringify({ extends: ['../../.oxlintrc.json'] }))

const { status, stdout } = spawnSync(
  'oxlint',
  ['--type-aware', '--no-ignore', '--config', join(folder, '.oxlintrc.json'), folder],
  { cwd: root, encoding: 'utf8' },
)
rmSync(folder, { recursive: true })
console.log(stdout.replaceAll(`${relative(root, folder)}/`, '').replaceAll('.vue.ts', '.vue'))
process.exitCode = status ?? 1
