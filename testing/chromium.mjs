// Starts Chromium for the tests and the benchmarks.

import { chromium } from "playwright-core";

const UNWANTED_FEATURES = [
  // Chromium 156 loads its address bar's menus for every window, also unseen: seconds of work in each test.
  "WebUIOmniboxPopup,WebUIOmniboxAimPopup",
  // The last such switch replaces Playwright's own, so what it turns off for Chromium is said again.
  "AvoidUnnecessaryBeforeUnloadCheckSync,DestroyProfileOnBrowserClose,HttpsUpgrades,HttpsFirstBalancedModeAutoEnable",
  "LensOverlay,MediaRouter,PaintHolding,SuppressFullscreenFromUnfocusedView,ThirdPartyStoragePartitioning",
  "AvoidCorsURLLoaderRestartOnRedirect,OptimizationHints,NetworkTimeServiceQuerying,AimEnabled,PreconnectToSearch",
].join();

export const launchChromium = (...args) =>
  chromium.launch({ executablePath: "/usr/bin/chromium", args: [`--disable-features=${UNWANTED_FEATURES}`, ...args] });
