// @ts-check

/** What Tavrin writes into divuvi.patch.yml when it prepares the plug-in. */
export const configSchema = {
  type: 'object',
  properties: {
    userDataPath: { type: 'string', minLength: 1 },
    appPath: { type: 'string' },
    devInstance: { type: 'boolean' },
    installedClientVersion: { type: 'string' },
  },
  required: ['userDataPath'],
};

/**
 * @param {unknown} config
 * @returns {{ userDataPath: string, devInstance: boolean, installedClientVersion: string }}
 */
export function readConfig(config) {
  const { userDataPath, devInstance, installedClientVersion } = Object(config);
  if (typeof userDataPath !== 'string' || userDataPath === '') {
    throw new Error('插件配置不完整，请在Tavrin AI 协作设置中重新准备插件');
  }
  return {
    userDataPath,
    devInstance: devInstance === true,
    installedClientVersion: typeof installedClientVersion === 'string' ? installedClientVersion : 'unknown',
  };
}
