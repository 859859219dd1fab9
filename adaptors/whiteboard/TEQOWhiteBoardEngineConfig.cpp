/*
 * Lets a host read and write the settings of a whiteboard by name, through a table that leads each
 * name to a field. A plain name such as "width" reads, while "setWidth:" with its colon takes a
 * new value. The wrapper copies the whole object when it sets a board up, so later changes wait
 * for the next set-up.
 */
#include "adaptors/whiteboard/TEQOWhiteBoardEngineConfig.h"

const platform::Operations& TEQOWhiteBoardEngineConfig::operations() const {
  using platform::Getter;
  using platform::Setter;
  using Self = TEQOWhiteBoardEngineConfig;
  // The table holds pointers to members and no object, so one serves all configs; it is never
  // deleted.
  static const auto* const table = new platform::Operations{
      {"pageAddress", Getter(&Self::pageAddress)},
      {"setPageAddress:", Setter(&Self::pageAddress)},
      {"userID", Getter(&Self::userID)},
      {"setUserID:", Setter(&Self::userID)},
      {"accessToken", Getter(&Self::accessToken)},
      {"setAccessToken:", Setter(&Self::accessToken)},
      {"docKey", Getter(&Self::docKey)},
      {"setDocKey:", Setter(&Self::docKey)},
      {"collabHost", Getter(&Self::collabHost)},
      {"setCollabHost:", Setter(&Self::collabHost)},
      {"permission", Getter(&Self::permission)},
      {"setPermission:", Setter(&Self::permission)},
      {"width", Getter(&Self::width)},
      {"setWidth:", Setter(&Self::width)},
      {"height", Getter(&Self::height)},
      {"setHeight:", Setter(&Self::height)},
      {"isReplay", Getter(&Self::isReplay)},
      {"setIsReplay:", Setter(&Self::isReplay)},
      {"recordID", Getter(&Self::recordID)},
      {"setRecordID:", Setter(&Self::recordID)},
      {"recordDocKey", Getter(&Self::recordDocKey)},
      {"setRecordDocKey:", Setter(&Self::recordDocKey)},
  };
  return *table;
}
