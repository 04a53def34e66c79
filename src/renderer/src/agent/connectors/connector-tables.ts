// The services that are connected with a key, and the category of each service that the agent can use.

export type CredentialField = Readonly<{
  /** The name under which the server expects the value. */
  key: string
  /** The part of the message key after "agent.connectors.fields.". */
  labelKey: string
  /** An example of the format, not a real key. */
  placeholder: string
  /**
   * In the table below, secrets such as keys and tokens use password, while identifiers and the
   * base URI use text.
   */
  type: 'password' | 'text'
}>

/**
 * One definition serves several places: connectorCards matches its name against the installed
 * tools and the allowlist, and KNOWN_CONNECTOR_META takes its title, icon and description for the
 * same key. It is used as it stands, so a change here shows in both.
 */
export type LightConnectorDef = Readonly<{
  /**
   * Has to be in lower case. ConnectorCards looks it up among lowered catalogue names, and
   * KNOWN_CONNECTOR_META uses it as a key, both without lowering it again.
   */
  name: string
  title: string
  /** An address, or a path on the backend's web origin. */
  icon: string
  /**
   * Shown on the card and also part of the text that filterCards searches, so its words decide
   * which searches find the connector.
   */
  description: string
  /** Only for services with other paths than usual. */
  connectPath?: string
  /**
   * Also reaches KNOWN_CONNECTOR_META, whose entries for these connectors are the definitions
   * themselves. It is undefined for a service that uses the usual path.
   */
  revokePath?: string
  /** Another name. An organisation that allows it also allows this connector. */
  allowlistAlias?: string
  /** In the order of the form. */
  fields: readonly CredentialField[]
}>

/**
 * Each call returns a new field that differs only in its example. Key and label stay the same, so
 * this fits services whose server expects the value as api_key.
 */
const apiKey = (placeholder: string): CredentialField => ({
  key: 'api_key',
  labelKey: 'apiKey',
  placeholder,
  type: 'password',
})
/**
 * A service can spread the result and replace single properties after it. The entry for
 * hubspot_token does so with labelKey: the form gets another label, but the value is still sent as
 * access_token.
 */
const accessToken = (placeholder: string): CredentialField => ({
  key: 'access_token',
  labelKey: 'accessToken',
  placeholder,
  type: 'password',
})

/**
 * The order here is the order of the light cards. A new entry needs a unique name in lower case,
 * and the same name in CATEGORY_NAMES, or its card falls into other. An entry disappears from the
 * panel while the catalogue has a card of the same name, which then takes its place. A text under
 * the same name in known-connectors.ts would replace the definition in KNOWN_CONNECTOR_META,
 * because it is added to that map later.
 */
export const LIGHT_CONNECTORS: readonly LightConnectorDef[] = [
  {
    name: 'hubspot_token',
    title: 'HubSpot',
    icon: '/user-upload-image/manual/icons/custom_tools/hubspot_icon.svg',
    description:
      'Connect HubSpot with a Private App Access Token. Read contacts, companies, deals, tickets, and write back changes from agents.',
    connectPath: '/api/oauth/hubspot/connect_token',
    revokePath: '/api/oauth/hubspot/revoke_token',
    allowlistAlias: 'hubspot',
    fields: [{ ...accessToken('pat-na1-xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx'), labelKey: 'privateAppToken' }],
  },
  {
    name: 'stripe',
    title: 'Stripe',
    icon: '/user-upload-image/manual/icons/custom_tools/stripe_icon.svg',
    description: 'Query and manage Stripe — customers, subscriptions, payments, products.',
    fields: [apiKey('sk_live_… / rk_live_…')],
  },
  {
    name: 'airtable',
    title: 'Airtable',
    icon: '/icons/custom_tools/airtable_icon.svg',
    description: 'Query and update Airtable bases — records, fields, views.',
    fields: [apiKey('pat… / key…')],
  },
  {
    name: 'dropbox',
    title: 'Dropbox',
    icon: '/icons/custom_tools/dropbox_icon.svg',
    description: 'Search, read, and manage Dropbox files.',
    fields: [accessToken('sl.…')],
  },
  {
    name: 'linear',
    title: 'Linear',
    icon: '/icons/custom_tools/linear_icon.svg',
    description: 'Find, create, and update Linear issues, projects, comments.',
    fields: [accessToken('lin_…')],
  },
  {
    name: 'asana',
    title: 'Asana',
    icon: '/icons/custom_tools/asana_icon.svg',
    description: 'Manage Asana — tasks, projects, teams, comments.',
    fields: [accessToken('2/xxxxxxxx/xxxxxxxx:xxxxxxxx')],
  },
  {
    name: 'linkedin_lite',
    title: 'LinkedIn Lite',
    icon: '/icons/social/linkedin.svg',
    description:
      'Connect your LinkedIn account to read your profile, draft and publish posts, and review your recent activity.',
    fields: [accessToken('AQ… (3-legged OAuth token)')],
  },
  {
    name: 'quickbooks',
    title: 'Intuit QuickBooks',
    icon: '/icons/custom_tools/quickbooks_icon.svg',
    description:
      'Query your QuickBooks Online company — list customers, list invoices, fetch invoice detail, and read company info. OAuth access token + Realm ID.',
    fields: [
      accessToken('eyJ…'),
      { key: 'realm_id', labelKey: 'realmId', placeholder: '1234567890123456789', type: 'text' },
    ],
  },
  {
    name: 'paypal',
    title: 'PayPal',
    icon: '/icons/custom_tools/paypal_icon.svg',
    description: 'Manage PayPal — invoices, orders, payments, transactions.',
    fields: [
      { key: 'client_id', labelKey: 'clientId', placeholder: 'PayPal app client ID', type: 'text' },
      { key: 'client_secret', labelKey: 'clientSecret', placeholder: 'PayPal app secret', type: 'password' },
    ],
  },
  {
    name: 'docusign',
    title: 'DocuSign',
    icon: '/icons/custom_tools/docusign_icon.svg',
    description:
      'Read DocuSign envelopes and signers — list, fetch detail, and see who signed when. Access token + account base URI + account ID.',
    fields: [
      accessToken('eyJ…'),
      { key: 'base_uri', labelKey: 'baseUri', placeholder: 'https://demo.docusign.net', type: 'text' },
      {
        key: 'account_id',
        labelKey: 'accountId',
        placeholder: '12345678-1234-1234-1234-123456789012',
        type: 'text',
      },
    ],
  },
]

/**
 * CARD_VIEWS repeats this order after all and connected. CONNECTOR_CATEGORY is also filled in this
 * order, so if a name stood in two groups, the later group would win. The constant tuple is needed
 * for the type below, which is the union of these strings.
 */
export const CATEGORY_ORDER = [
  'communication',
  'productivity',
  'crm',
  'developer',
  'data',
  'ops',
  'other',
] as const
/**
 * Follows from the list, so a new category without its own names in CATEGORY_NAMES does not
 * compile.
 */
export type ConnectorCategory = (typeof CATEGORY_ORDER)[number]

/** The same grouping as on the backend's web pages, so that both show the same numbers. */
const CATEGORY_NAMES: Readonly<Record<ConnectorCategory, readonly string[]>> = {
  communication: [
    'gmail',
    'google_calendar',
    'outlook_email',
    'outlook_calendar',
    'microsoft_teams',
    'slack',
    'zoom',
    'line',
  ],
  productivity: [
    'google_suite',
    'google_drive',
    'google_slides',
    'google_sheets',
    'google_docs',
    'google_contacts',
    'notion',
    'microsoft_365',
    'outlook_contacts',
    'microsoft_onedrive',
    'microsoft_sharepoint',
    'box',
    'confluence',
    'figma',
    'canva',
    'docusign',
    'dropbox mcp',
    'dropbox',
  ],
  crm: ['salesforce', 'hubspot', 'pipedrive', 'affinity', 'mailchimp'],
  developer: ['github', 'jira', 'linear mcp', 'linear', 'deep wiki mcp', 'chart server mcp'],
  data: [
    'snowflake',
    'supabase_mcp',
    'airtable mcp',
    'airtable',
    'daloopa_mcp',
    'similarweb',
    'amplitude',
    'hacker news mcp',
  ],
  ops: [
    'asana mcp',
    'asana',
    'monday.com',
    'clickup',
    'intercom',
    'stripe mcp',
    'stripe',
    'paypal mcp',
    'paypal',
    'quickbooks',
  ],
  other: ['x', 'reddit mcp', 'linkedin_lite', 'zapier', 'merge_dev', 'unified_to', 'hubspot_token'],
}

/** Maps the name of a connector, in lower case, to its category. */
export const CONNECTOR_CATEGORY: ReadonlyMap<string, ConnectorCategory> = new Map(
  CATEGORY_ORDER.flatMap(category => CATEGORY_NAMES[category].map(name => [name, category] as const)),
)

/**
 * Lowers the name first, because the map has only lower-case keys: Airtable gives data. A name
 * that is not in the map gives other, and so does hubspot_token, which is listed there. The result
 * therefore cannot tell whether a name is known, and isKnownConnectorName has to ask the map
 * itself.
 */
export const categoryOf = (name: string): ConnectorCategory =>
  CONNECTOR_CATEGORY.get(name.toLowerCase()) ?? 'other'
