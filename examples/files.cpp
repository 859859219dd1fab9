// A user sends a file over the long link and fetches it again, against the service of `./run service`:
//   files tls://HOST:PORT ROOT_CERTIFICATE FILE COPY
// It builds like minimal.cpp.
#include <api/Halvern.h>
#include <messaging/engine/wqx_engine.h>

#include <fstream>
#include <future>
#include <iostream>
#include <iterator>

using namespace tessmar::wqx;

// The work is a chain of callbacks: Start, CreateWQXManager, `transfer`, Upload, `fetch`,
// Download, `end`. Main sets up the first and then waits for the exit code, 0 from `end` or 1 from
// `fail`; missing arguments give 2.
int main(int argc, char** argv) {
  if (argc < 5) return 2;
  std::ifstream root(argv[2]);
  HalvernDeployment deployment;
  deployment.longlink_address = deployment.file_upload_address = argv[1];
  // The whole file becomes one string, the only entry of the list.
  deployment.roots = {{std::istreambuf_iterator(root), {}}};
  SetDeployment(deployment);
  SetLogHandler(int(WQXLogLevel::error), [](int, const char* line) { std::cerr << line; });

  auto& system = TEQOEnvironments::shareInstance();
  const auto engine = WQXEngine::CreateWQXEngine();
  const auto settings = engine->GetSettingService();
  settings->SetAppKey("app key");
  settings->SetAppName("files");
  settings->SetAppVersion("1.0");
  settings->SetDataPath(system.dataPath());
  settings->SetDeviceId("the device of alice");
  settings->SetDeviceName(system.deviceName());
  settings->SetDeviceType(system.deviceType());
  settings->SetOSName(system.osName());
  settings->SetOSVersion(system.osVersion());
  settings->SetEnvType(WQXEnvType::online);
  settings->SetAuthTokenCallback([](const WQXUserId&, const auto& reply, auto) {
    reply->OnSuccess({"the access token from your own server", "and the refresh token"});
  });

  // Each step begins the next one, on the engine's callback thread, and holds what that needs.
  const auto status = std::make_shared<std::promise<int>>();
  // Every step gets this same function, so the first failure ends the chain. A promise takes one
  // value only: a chain may reach either `end` or `fail`, and just once.
  const FailureFunction fail = [status](const WQXError& error) {
    std::cerr << "error " << error.code << ": " << error.reason << error.developerMessage << std::endl;
    status->set_value(1);
  };
  const std::string file = argv[3], copy = argv[4];
  // It captures by value because it runs later, from within the engine. Nested lambdas copy what
  // they need in turn: `fetch` keeps `files`, the path of the copy and both endings.
  const auto transfer = [=](const std::shared_ptr<WQXManager>& user) {
    user->GetAuthService()->Login();
    const auto files = user->GetFileService();
    const auto end = [status](const auto&) { status->set_value(0); };
    // The id that the upload returns is what the download asks for, so the two can't run side by
    // side.
    const auto fetch = [=](const auto& sent) {
      files->Download({.media_id = sent.media_id, .biz_type = "im", .result = {.target_file_ = copy}},
                      nullptr, nullptr, end, fail);
    };
    files->Upload({.file_path = file, .biz_type = "im"}, nullptr, nullptr, fetch, fail);
  };
  engine->Start([=] { engine->CreateWQXManager({"alice", "app id"}, {}, transfer, fail); }, fail);
  // This blocks main until the chain has ended, and only then is the engine released.
  const int result = status->get_future().get();
  WQXEngine::ReleaseWQXEngine();
  return result;
}
