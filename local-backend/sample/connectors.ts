// The services and tools of others that the sample user can connect to the agent.

type SampleConnector = Readonly<{ title: string; description: string; tools: readonly string[] }>
/**
 * `fields` names the credentials that a service needs, from one for HubSpot to three for DocuSign.
 * The service itself is identified by its key in the map, which need not resemble the title:
 * `hubspot_token` stands for HubSpot. Stripe is present both in KEY_CONNECTORS and, under the same
 * name, in OTHER_CATALOGUE_ROWS, so a change of that name concerns both.
 */
type KeyConnector = Readonly<{ title: string; fields: readonly string[] }>

/** Services that are connected by a consent page. */
export const CONSENT_CONNECTORS: ReadonlyMap<string, SampleConnector> = new Map(
  Object.entries({
    google_drive: {
      title: 'Google Drive',
      description: 'Find and read the files of your drive.',
      tools: ['search_files', 'read_file'],
    },
    sharepoint: {
      title: 'SharePoint',
      description: 'Find and read the documents of your sites.',
      tools: ['search_sites', 'list_items', 'read_file'],
    },
    notion: {
      title: 'Notion',
      description: 'Search, read and write pages and databases.',
      tools: ['search', 'read_page', 'create_page', 'update_page'],
    },
    slack: {
      title: 'Slack',
      description: 'Read channels and write messages.',
      tools: ['list_channels', 'read_messages', 'send_message'],
    },
    github: {
      title: 'GitHub',
      description: 'Read repositories, and work on issues and pull requests.',
      tools: ['search_code', 'list_issues', 'create_issue', 'read_pull_request'],
    },
    jira: {
      title: 'Jira',
      description: 'Find, create and move the issues of your projects.',
      tools: ['search_issues', 'create_issue', 'move_issue'],
    },
    figma: {
      title: 'Figma',
      description: 'Look at drawings, and read their comments.',
      tools: ['read_file'],
    },
    zoom: {
      title: 'Zoom',
      description: 'Plan meetings, and read what was recorded.',
      tools: ['create_meeting', 'read_recording'],
    },
  }),
)

/** Services that are connected by a key, with the fields that they need. */
export const KEY_CONNECTORS: ReadonlyMap<string, KeyConnector> = new Map(
  Object.entries({
    hubspot_token: { title: 'HubSpot', fields: ['access_token'] },
    stripe: { title: 'Stripe', fields: ['api_key'] },
    airtable: { title: 'Airtable', fields: ['api_key'] },
    dropbox: { title: 'Dropbox', fields: ['access_token'] },
    linear: { title: 'Linear', fields: ['access_token'] },
    asana: { title: 'Asana', fields: ['access_token'] },
    linkedin_lite: { title: 'LinkedIn Lite', fields: ['access_token'] },
    quickbooks: { title: 'Intuit QuickBooks', fields: ['access_token', 'realm_id'] },
    paypal: { title: 'PayPal', fields: ['client_id', 'client_secret'] },
    docusign: { title: 'DocuSign', fields: ['access_token', 'base_uri', 'account_id'] },
  }),
)

/** Further rows of the catalogue, which no consent page connects. */
export const OTHER_CATALOGUE_ROWS = [
  {
    name: 'stripe',
    title: 'Stripe',
    description: 'Look up customers, payments and products.',
    connect_url: '/api/oauth/stripe/connect',
    revoke_url: '/api/oauth/stripe/revoke',
  },
  {
    name: 'deep wiki mcp',
    title: 'Deep Wiki',
    description: 'Ask about the documentation of public repositories.',
    is_mcp: true,
  },
  {
    name: 'x',
    title: 'X',
    description: 'Read and write posts.',
    oauth_url: '/api/oauth/x/authorize',
    viriroro_browser_required: true,
  },
] as const

/** Services that were connected together with the mailboxes. The catalogue does not list them. */
export const MAILBOX_CONNECTORS: ReadonlyMap<string, Readonly<{ title: string }>> = new Map(
  Object.entries({
    gmail: { title: 'Gmail' },
    google_calendar: { title: 'Google Calendar' },
    outlook_email: { title: 'Outlook Mail' },
  }),
)

/**
 * Built once, when the module loads, in the order gmail, google_calendar, outlook_email,
 * google_drive, sharepoint. A new mailbox connector is therefore included by itself, whereas a
 * consent connector has to be added by hand. The last two must equal keys of CONSENT_CONNECTORS;
 * the list is typed as plain strings, so the compiler does not report a misspelling. Unlike the
 * maps, this array is not read-only, and every importer gets the same one: copy it before adding
 * or removing connections.
 */
export const CONNECTED_AT_FIRST = [...MAILBOX_CONNECTORS.keys(), 'google_drive', 'sharepoint']

/**
 * Keyed by the tool's id, with the name as a separate value, so the name can change without
 * touching the id. `as const` makes the id a literal type, and code that looks up an arbitrary
 * string must first narrow it.
 */
export const SAMPLE_MCP_TOOLS = { mcp_4b1d09ce: { name: 'Tide tables' } } as const
