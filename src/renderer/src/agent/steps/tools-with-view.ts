/** The tools whose steps show more than their name. */
export const TOOLS_WITH_VIEW = [
  'bash',
  'read',
  'write',
  'edit',
  'glob',
  'webfetch',
  'list_example_skills',
  'read_example_skill',
  'init_skill',
  'validate_skill',
  'package_skill',
  'skill',
] as const
