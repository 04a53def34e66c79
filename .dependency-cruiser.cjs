// Who may import whom. `docs/architecture.md` tells why.

/** @type {import('dependency-cruiser').IConfiguration} */
module.exports = {
  forbidden: [
    {
      name: 'no-cycles',
      severity: 'error',
      from: {},
      to: { circular: true, viaOnly: { dependencyTypesNot: ['type-only'] } },
    },
    {
      name: 'shared-stands-alone',
      comment: 'shared/ runs in every process: no Node, no page, no code of one process.',
      severity: 'error',
      from: { path: '^shared/', pathNot: '\\.test\\.ts$' },
      to: { pathNot: '^(shared/|node_modules/@noble/hashes/)' },
    },
    {
      name: 'platform-knows-no-mail',
      severity: 'error',
      from: { path: '^src/platform/', pathNot: '\\.test\\.ts$' },
      to: { path: '^(src/(main|db-worker|bridge|renderer)|dev|tests)/' },
    },
    {
      name: 'processes-stay-apart',
      comment: 'They meet in shared/ only; main and db-worker also use the platform layer.',
      severity: 'error',
      from: {
        path: '^src/(main|db-worker|bridge|renderer)/',
        pathNot: '\\.test\\.ts$|^src/main/mail/database/store-proxies\\.ts$',
      },
      to: { path: '^src/(main|db-worker|bridge|renderer)/', pathNot: '^src/$1/' },
    },
    {
      name: 'proxies-take-types-only',
      comment: 'The types of the proxies follow from the stores; their code stays in its thread.',
      severity: 'error',
      from: { path: '^src/main/mail/database/store-proxies\\.ts$' },
      to: { path: '^src/db-worker/', dependencyTypesNot: ['type-only'] },
    },
    {
      name: 'pages-have-no-platform',
      severity: 'error',
      from: { path: '^src/(bridge|renderer)/' },
      to: { path: '^src/platform/' },
    },
    {
      name: 'product-without-workshop',
      comment: 'What ships never needs the tools of the developers.',
      severity: 'error',
      from: { path: '^(src|shared)/', pathNot: '\\.test\\.ts$' },
      to: { path: '^(dev|tests)/' },
    },
    {
      name: 'resolvable',
      comment: 'The one exception holds types only and has no entry of its own.',
      severity: 'error',
      from: {},
      to: { couldNotResolve: true, pathNot: '^devtools-protocol' },
    },
  ],
  options: {
    doNotFollow: { path: 'node_modules' },
    exclude: { path: '(^|/)(build|node_modules/\\.cache)/' },
    tsPreCompilationDeps: true,
    enhancedResolveOptions: {
      conditionNames: ['import', 'node', 'default', 'types'],
      exportsFields: ['exports'],
      extensions: ['.ts', '.vue', '.js', '.mjs', '.json', '.css'],
    },
  },
}
