import type * as Bridge from "./desktopBridge.js";

/** The objects of the desktop's bridge. A page that is opened outside the application has none of them. */
declare global {
  var nuvrelDesktopSession: Bridge.DesktopSessionBridge | undefined;
  var nuvrelClipboard: Bridge.ClipboardBridge | undefined;
  var nuvrelDesktopSettings: Bridge.DesktopSettingsBridge | undefined;
  var nuvrelWindowControls: Bridge.WindowControlsBridge | undefined;
  var nuvrelPinBoard: Bridge.PinBoardBridge | undefined;
  var vantorelDownloads: Bridge.DownloadsBridge | undefined;
  var vantorelAttachments: Bridge.AttachmentsBridge | undefined;
  var nuvrelDesktopIdentity: Bridge.DesktopIdentityBridge | undefined;
  var nuvrelCrypto: Bridge.CryptoBridge | undefined;
  var vantorelSecurePeers: Bridge.SecurePeersBridge | undefined;
}
