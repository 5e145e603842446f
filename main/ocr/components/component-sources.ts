// Where the optional components come from. Whoever publishes a build fills this in. A component whose host, revision
// or digest is missing is not offered for download, and the user is told to import its package.

export interface ComponentSources {
  /** A name under ".invalid" until there is a server. */
  componentHost: string;
  modelHubHost: string;
  packageIndexHost: string;
  torchIndexHost: string;
  /** SHA-256 by the id of the component. */
  packageDigests: Readonly<Record<string, string>>;
  /** A commit of 40 hexadecimal digits by the name of the repository. */
  revisions: Readonly<Record<string, string>>;
  /** SHA-256 at that commit by the file's path in the component. */
  fileDigests: Readonly<Record<string, string>>;
}

export const COMPONENT_SOURCES: ComponentSources = {
  componentHost: 'ocr-components.invalid',
  modelHubHost: 'huggingface.co',
  packageIndexHost: 'pypi.org',
  torchIndexHost: 'download.pytorch.org',
  packageDigests: {},
  revisions: {},
  fileDigests: {},
};

export const ALLOWED_PIP_HOSTS: readonly string[] = [
  COMPONENT_SOURCES.packageIndexHost,
  COMPONENT_SOURCES.torchIndexHost,
];

/** torch==2.11.0+cu128 */
export const PINNED_REQUIREMENT_PATTERN =
  /^[A-Za-z0-9](?:[\w.-]*[A-Za-z0-9])?==[A-Za-z0-9](?:[\w.+!-]*[A-Za-z0-9])?$/;

/** https://hub/owner/repository/resolve/<commit>/config.json */
export const PINNED_MODEL_FILE_URL_PATTERN = new RegExp(
  String.raw`^https://${COMPONENT_SOURCES.modelHubHost.replaceAll('.', '\\.')}/[\w.-]+/[\w.-]+/resolve/[0-9a-f]{40}/[^\s/?#]+$`,
);
