// The linter that knows types does not read components. So their scripts are written out as plain files, in a folder
// that lies over the sources: imports and line numbers stay right.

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

/** Empties every line that is no script. */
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
