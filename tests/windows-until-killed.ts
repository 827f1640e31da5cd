/** Opens a window and prints the folder that contains its browser profile, for tests that kill the program. */
import { startTestPlatform } from './platform';

void startTestPlatform().then(async ({ platform, userDataFolder }) => {
  const window = platform.windows.open({ page: '/', title: 'Tavlo', size: { width: 300, height: 200 }, visible: true });
  await window.loaded();
  console.log(userDataFolder);
});
