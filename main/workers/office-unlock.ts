// Takes the password off an office file.
import { parentPort, workerData } from 'node:worker_threads';
import officeCrypto from 'officecrypto-tool';

const { locked, password } = workerData as { locked: Uint8Array; password: string };
parentPort?.postMessage(await officeCrypto.decrypt(Buffer.from(locked), { password }));
