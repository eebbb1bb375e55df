/** The real programs whose answers the stand-ins give. Where one answers otherwise, it is wrong. */
export const AGENT_VERSIONS = { claude: '2.1.358', codex: '0.177.4', cursor: '2.4.21', agy: '1.3.4' };
