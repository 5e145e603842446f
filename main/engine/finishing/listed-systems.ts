// 参与了Larkmo和TeRNo等系统的开发: programs that a résumé lists. Elsewhere it speaks of the Larkmo项目组 as of that of a client.

const LISTED =
  /(?<![A-Za-z\d])((?:[A-Za-z][\w.-]{1,20}\s?(?:[、，,和与及]\s?)){0,6}[A-Za-z][\w.-]{1,20})\s?等(?:多个)?(?:系统|软件|模块|组件)(?!集成|供应|开发商|服务商|厂|商|公司)/g;

/** Tells whether the text lists what is called so among its systems. */
export function listedSystems(text: string): (name: string) => boolean {
  let systems: ReadonlySet<string> | undefined;
  return (name) => {
    if (!/^[A-Za-z]/.test(name)) return false;
    systems ??= new Set([...text.matchAll(LISTED)].flatMap(([, names]) => names.split(/[\s、，,和与及]+/)));
    return systems.has(name.replace(/\s*[和与及]$/, ''));
  };
}
