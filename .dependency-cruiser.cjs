// Who may import whom. `docs/architecture.md` shows the layers; a refused import prints its rule's comment.

const TESTS = '\\.test\\.ts$'
const MAIN = '^src/main/'
const PAGE = '^src/renderer/src/'
/**
 * The parentheses capture the process, so a rule that matches this pattern against the importing
 * file can use $1 in its target. In processes-stay-apart, src/main/app/x.ts gives $1 = main, which
 * leaves src/main/ allowed and refuses the other three folders.
 */
const PROCESSES = '^src/(main|db-worker|bridge|renderer)/'
/**
 * This one file is exempt from processes-stay-apart; the two rules whose names start with
 * "proxies" bind it instead. If the file moves without a change here, the exemption and both rules
 * stop matching it.
 */
const STORE_PROXIES = `${MAIN}mail/database/store-proxies\\.ts$`

/** From the lowest to the highest. The folders of one layer may import each other. */
const MAIN_LAYERS = [
  ['foundation'],
  ['session'],
  ['mail-api'],
  ['mail', 'calendar'],
  ['ai', 'agent', 'updates', 'notifications', 'diagnostics'],
  ['app'],
]

/** Every other folder of the page is a feature. */
const PAGE_FRAMEWORK = ['core', 'components', 'composables', 'styles', 'app']
/**
 * The lookahead ends with a slash, so only the exact folder names are left out: a folder
 * "application" would still be a feature, although it starts with "app". The last group captures
 * the feature's folder for $1, as in src/renderer/src/agent/blocks/x.ts, where it is "agent". A
 * file directly in src/renderer/src/ does not match.
 */
const FEATURE = `${PAGE}(?!(?:${PAGE_FRAMEWORK.join('|')})/)([^/]+)/`

/**
 * For MAIN and ['mail', 'calendar'] this gives ^src/main/(?:mail|calendar)/. The closing slash
 * keeps "mail" from matching mail-api/, which is another layer, and the group does not capture, so
 * it cannot shift $1.
 */
const foldersIn = (parent, names) => `${parent}(?:${names.join('|')})/`

/**
 * A rule refuses an import when both its "from" and its "to" match. Since tsPreCompilationDeps is
 * on, imports of types count too, so two files that share only types can still form a cycle.
 */
const projectRules = [
  {
    name: 'no-cycles',
    comment:
      'Files in a cycle can only be read, tested and loaded together: move what they share, also types, into a file of its own.',
    from: {},
    to: { circular: true },
  },
  {
    name: 'resolvable',
    comment: 'This import leads nowhere, which would otherwise show only when the file is loaded.',
    from: {},
    // The one exception holds types only and has no entry of its own.
    to: { couldNotResolve: true, pathNot: '^devtools-protocol' },
  },
  {
    name: 'client-ships-alone',
    comment: 'The client has to run without the local backend, the development tools and the tests.',
    from: { path: '^(src|shared)/', pathNot: TESTS },
    to: { path: '^(local-backend|dev|tests)/' },
  },
  {
    name: 'local-backend-ships-alone',
    comment: 'The local backend ships beside the client, where dev/ and tests/ do not exist.',
    from: { path: '^local-backend/', pathNot: TESTS },
    to: { path: '^(dev|tests)/' },
  },
]

/**
 * The rule for shared/ names only what is allowed, so anything new is refused until it is added to
 * its pathNot. The others name what is refused.
 */
const processRules = [
  {
    name: 'shared-stands-alone',
    comment:
      'shared/ runs in every process, so it can use neither Node, nor a page, nor the code of one process.',
    from: { path: '^shared/', pathNot: TESTS },
    to: { pathNot: '^(shared/|node_modules/@noble/hashes/)' },
  },
  {
    name: 'platform-knows-no-mail',
    comment: 'The desktop runtime must not depend on the application: pass in what it needs as an argument.',
    from: { path: '^src/platform/', pathNot: TESTS },
    to: { path: [PROCESSES, '^shared/(mail|calendar)/'] },
  },
  {
    name: 'processes-stay-apart',
    comment:
      'Code of another process would run here with a state of its own: share types and rules through shared/.',
    from: { path: PROCESSES, pathNot: [TESTS, STORE_PROXIES] },
    to: { path: PROCESSES, pathNot: '^src/$1/' },
  },
  {
    name: 'proxies-take-types-only',
    comment:
      'The code of the stores has to stay in the database thread: take their types with `import type`.',
    from: { path: STORE_PROXIES },
    to: { path: '^src/db-worker/', dependencyTypesNot: ['type-only'] },
  },
  {
    name: 'proxies-know-no-page',
    comment:
      'The store proxies run in the main process: of the other processes they may import only the database thread.',
    from: { path: STORE_PROXIES },
    to: { path: '^src/(bridge|renderer)/' },
  },
  {
    name: 'pages-have-no-platform',
    comment: 'The desktop runtime needs Node, which a page lacks: ask the main process through the bridge.',
    from: { path: '^src/(bridge|renderer)/' },
    to: { path: '^src/platform/' },
  },
]

/**
 * The highest layer gets no rule, because nothing lies above it; the six layers therefore give
 * five rules. Imports downwards or within a layer match none of them.
 */
const mainRules = [
  ...MAIN_LAYERS.slice(0, -1).map((layer, index) => {
    // For ['mail', 'calendar'], at index 3, this is ai, agent, updates, notifications, diagnostics
    // and app. Moving a layer in MAIN_LAYERS thus changes its rule and its message together.
    const higher = MAIN_LAYERS.slice(index + 1).flat()
    return {
      name: `main-layer-${layer.join('-')}`,
      comment: `This layer must not depend on those above it (${higher.join(', ')}): pass in what it needs from them as an argument.`,
      from: { path: foldersIn(MAIN, layer), pathNot: TESTS },
      to: { path: foldersIn(MAIN, higher) },
    }
  }),
  {
    name: 'main-code-has-a-layer',
    comment:
      'No rule guards code outside the layers: move it into a subsystem, or add its folder to MAIN_LAYERS in .dependency-cruiser.cjs.',
    from: { path: MAIN, pathNot: TESTS },
    to: { path: MAIN, pathNot: foldersIn(MAIN, MAIN_LAYERS.flat()) },
  },
]

/**
 * The first two rules refuse the whole page except the listed folders, so they also cover main.ts
 * and any new feature. The last one matches only targets at least one folder deep in a feature:
 * calendar/ may import agent/x.ts or agent/store/x.ts, but not agent/blocks/x.ts, while agent/
 * itself may, through $1.
 */
const pageRules = [
  {
    name: 'page-core-is-lowest',
    comment:
      'Every screen uses core/, so core/ must not depend on any: define a port in core/ports/, which the screen provides.',
    from: { path: `${PAGE}core/`, pathNot: TESTS },
    to: { path: PAGE, pathNot: foldersIn(PAGE, ['core', 'styles']) },
  },
  {
    name: 'page-controls-know-no-feature',
    comment: 'Shared controls must not depend on a feature or on app/: use props, slots or a port.',
    from: { path: foldersIn(PAGE, ['components', 'composables']), pathNot: TESTS },
    to: { path: PAGE, pathNot: foldersIn(PAGE, ['core', 'components', 'composables', 'styles']) },
  },
  {
    name: 'page-features-know-no-app',
    comment: 'app/ puts the features together, so none may depend on it: use a port in core/ports/.',
    from: { path: FEATURE, pathNot: TESTS },
    to: { path: [`${PAGE}app/`, `${PAGE}main\\.ts$`] },
  },
  {
    name: 'page-features-keep-their-insides',
    comment:
      'A feature must stay free to change its inner folders: use its top-level files, its stores (store/, *-store.ts) or a port in core/ports/.',
    from: { path: FEATURE, pathNot: TESTS },
    to: { path: `${FEATURE}[^/]+/`, pathNot: [`${PAGE}$1/`, `${FEATURE}store/`, '-store\\.ts$'] },
  },
]

/** @type {import('dependency-cruiser').IConfiguration} */
module.exports = {
  forbidden: [...projectRules, ...processRules, ...mainRules, ...pageRules].map(rule => ({
    ...rule,
    severity: 'error',
  })),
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
