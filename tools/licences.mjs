// @ts-check
// Names the packages that ship with the application in the text that the user reads. Run it after a change of packages.
import { readFileSync, writeFileSync } from 'node:fs';
import { pathToFileURL } from 'node:url';

const TEXT = 'renderer/public/legal/product-intro.md';
const HEADING = '## 6. 所含开源组件';
const INTRODUCTION =
  '各组件按其自身许可提供，许可全文随组件附带。供 AI 助手使用的组件另含 Node.js（`MIT` 许可及其所含组件的许可）。`pdfjs-dist` 附带 Foxit 字体和 Adobe 字符映射表（`BSD-3-Clause` 许可）以及 Liberation 字体（`OFL 1.1` 许可）。';
/** "-darwin-arm64", "-linuxmusl-x64": the same package for another machine. */
const MACHINE = /-(?:darwin|linux|linuxmusl|win32|android|freebsd|wasm32|openharmony)(?:-.*)?$/;

/** @typedef {{ license?: string; dependencies?: Record<string, string>; optionalDependencies?: Record<string, string> }} LockedPackage */

/** What the application needs while it runs, and what that needs.
 * @param {Record<string, LockedPackage>} locked */
function shippedPackages(locked) {
  /** @type {Map<string, string>} Licence by place. */
  const found = new Map();
  /** @param {string} place */
  const follow = (place) => {
    const { dependencies, optionalDependencies } = locked[place];
    for (const name of Object.keys({ ...dependencies, ...optionalDependencies })) {
      let from = place;
      // As Node.js looks for a package: beside the one that needs it, then further out.
      while (!locked[`${from && `${from}/`}node_modules/${name}`] && from) {
        from = from.slice(0, Math.max(0, from.lastIndexOf('/node_modules/')));
      }
      const target = `${from && `${from}/`}node_modules/${name}`;
      if (!locked[target] || found.has(target)) continue;
      found.set(target, locked[target].license ?? '');
      follow(target);
    }
  };
  follow('');
  return found;
}

/** The name on its own: "node_modules/a/node_modules/@b/c" is "@b/c".
 * @param {string} place */
function nameOf(place) {
  return place.slice(place.lastIndexOf('node_modules/') + 'node_modules/'.length).replace(MACHINE, '');
}

/** Their own files say what the lock file leaves out.
 * @type {Record<string, string>} */
const UNSTATED = { format: 'MIT' };

export function licenceSection() {
  const { packages } = JSON.parse(readFileSync('package-lock.json', 'utf8'));
  /** @type {Map<string, Set<string>>} */
  const byLicence = new Map();
  for (const [place, stated] of shippedPackages(packages)) {
    const name = nameOf(place);
    const licence = stated || UNSTATED[name];
    if (!licence) throw new Error(`${name} states no licence: look it up and add it here.`);
    byLicence.set(licence, (byLicence.get(licence) ?? new Set()).add(name));
  }
  const groups = [...byLicence].sort(([, one], [, other]) => other.size - one.size);
  const lines = groups.map(([licence, names]) => `- **${licence}**：${[...names].sort().join('、')}`);
  return `${HEADING}\n\n${INTRODUCTION}\n\n${lines.join('\n')}\n`;
}

export function textWithLicences() {
  const [rest] = readFileSync(TEXT, 'utf8').split(HEADING);
  return `${rest.trimEnd()}\n\n${licenceSection()}`;
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) {
  writeFileSync(TEXT, textWithLicences());
}
